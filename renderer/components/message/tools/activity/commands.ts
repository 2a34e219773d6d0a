import { type ActivityTarget, getDownloadedTarget, getReadableFileGroup } from './targets'
import type { ActivityVerb } from './verbs'

type Rule = readonly [RegExp, ActivityVerb, ((command: string) => ActivityTarget | undefined)?]

const RUNNER = '(?:npm|pnpm|yarn|bun)(?: run)?'
const runs = (scripts: string, others: string) =>
  new RegExp(String.raw`^(?:${RUNNER} (?:${scripts})|${others})\b`)

/** What common commands do. The first that fits counts. */
const RULES: readonly Rule[] = [
  [/^(?:npm|pnpm|yarn|bun|pip3?|apt|apt-get|brew|cargo|go|gem) (?:install|add|ci|i)\b/, 'install'],
  [runs('build', 'make|tsc|(?:cargo|go|gradle) build'), 'build'],
  [
    runs('test|lint|check|typecheck', 'pytest|vitest|jest|eslint|git status|(?:cargo|go) (?:test|check|vet)'),
    'check',
  ],
  [runs('start|dev', 'docker compose up|systemctl start'), 'start'],
  [/^(?:wget|curl (?:.* )?(?:-\w*[oO]|--output))\b/, 'download', getDownloadedTarget],
  [/^(?:cat|head|tail|less|ls|tree|stat|wc|git (?:diff|log|show))\b/, 'view', getReadableFileGroup],
  [/^(?:grep|rg|find|fd|which)\b/, 'search', getReadableFileGroup],
  [/^(?:mkdir|touch)\b/, 'create', getReadableFileGroup],
  [/^(?:rm|rmdir|git rm)\b/, 'delete', getReadableFileGroup],
  [/^cp\b/, 'copy', getReadableFileGroup],
  [/^(?:mv|git mv)\b/, 'move', getReadableFileGroup],
  [/^(?:sed -i|chmod|chown)\b/, 'modify', getReadableFileGroup],
  [/^(?:unzip|gunzip|tar -?\w*x\w*)\b/, 'extract', () => 'archive'],
  [/^(?:open|xdg-open)\b/, 'open', getReadableFileGroup],
  [/^git (?:checkout|switch)\b/, 'switch'],
  [/^git (?:pull|fetch|merge|rebase)\b/, 'sync'],
  [/^(?:git push|scp)\b/, 'upload'],
]

/** What a command did, in words. Only a single plain one is taken at its word: the next one in a line may do anything. */
export function readCommand(command: string): { verb: ActivityVerb; target?: ActivityTarget } {
  const plain = command.trim().replace(/^cd [\w./~-]+ && /, '')
  const rule = /[;&|<>`\n]|\$\(/.test(plain) ? undefined : RULES.find(([pattern]) => pattern.test(plain))
  return rule ? { verb: rule[1], target: rule[2]?.(plain) } : { verb: 'execute' }
}

const PREVIEW_LENGTH = 80

/** A command on one line; of a long one the first steps. */
export function truncateCommandPreview(command: string): string {
  const line = command.trim().replaceAll(/\s+/g, ' ')
  if (line.length <= PREVIEW_LENGTH) return line
  const start = line.slice(0, PREVIEW_LENGTH - 1)
  const step = Math.max(...[' && ', ' || ', ' ; ', ' | '].map((separator) => start.lastIndexOf(separator)))
  const end = step > 0 ? step : start.lastIndexOf(' ')
  return `${end > 0 ? start.slice(0, end).trimEnd() : start}…`
}
