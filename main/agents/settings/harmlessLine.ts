import fs from 'node:fs/promises'
import path from 'node:path'

import { isMac } from '../../core/platform'
import { nearestExistingRealPath } from '../../files/pathGuards'
import { findTarget, joinUnshortened, LinkSearch } from './linksOut'
import { listMatching, mayBePattern, mayStandFor, readCommands, toText } from './shellWords'

interface Reach {
  /** In which the line begins. */
  folder: string
  /** What may be read. */
  roots: readonly string[]
  /** Where files may also be made and changed. */
  editable: readonly string[]
}

/** Why a person should be asked. */
interface Doubt {
  /** Where the line leads. Without one, it isn't known what it does. */
  outside?: string
}
const UNKNOWN: Doubt = {}

/**
 * Commands that only look, or edit files. The agent's own program knows their options, and asks about all that runs something
 * or names a file elsewhere. Whatever isn't listed here asks, too, so that a new version of it lets no other command pass.
 */
const COMMANDS = String.raw`
base64|basename|cal|cat|cd|cmp|column|comm|cut|date|df|diff|dirname|du|echo|expand|expr|false|fd|file|find|fmt|fold|free
[ef]?grep|groups|head|help|hexdump|hostname|id|ifconfig|jq|locale|ls|lsof|man|md5sum|netstat|nl|nproc|numfmt|od|paste|pgrep|pr
printf|ps|pwd|readlink|realpath|rev|rg|sed|seq|sha1sum|sha256sum|sleep|sort|ss|stat|strings|tac|tail|test|tput|tr|tree|true
tsort|type|uname|unexpand|uniq|uptime|wc|which|whoami
cp|mkdir|rmdir|touch
docker (?:images|logs|ps)|ip addr|node (?:-v|--version)|python3? --version
git (?:blame|branch|cat-file|describe|diff|for-each-ref|grep|log|ls-files|ls-tree|merge-base|reflog|remote|rev-list|rev-parse)
git (?:shortlog|show|stash|status|tag|worktree)|git config --get (?:branch|core|init|pull|push|remote|user)\..*`
const KNOWN = new RegExp(`^(?:${COMMANDS.trim().replaceAll('\n', '|')})(?: |$)`, 's')

/** What it lets pass: files that are named in another one, and new ones that could be taken for options. */
const UNSEEN =
  /^(?:(?:cp|mkdir|rmdir|touch).* --(?: |$)|(?:du|wc).* --f|(?:md5|sha\d+)sum.* --?\w*c|pgrep.* -(?:\w*F|-pi)|strings.* @|jq.*modulemeta)/s

/** These also read what the links below a folder lead to. */
const FOLLOWING =
  /^(?:diff |tree.* -(?:\w*l|-inf)|[ef]?grep.* -\w*[RS]|(?:du|fd|find|ls|rg).* -\w*L|(?!git).* --?(?:der|fol))/s

const REPLACING = /^sed.* --?\w*i/s
const EDITING = /^(?:cp|mkdir|rmdir|touch|>) /

/** They take texts, not names of files. */
const SAYING = /^(?:basename|dirname|echo|expr|help|man|numfmt|pgrep|printf|ps|seq|tr|type|which)$/

interface Command {
  program: string
  words: string[]
  /** Both, as they are meant. */
  text: string
  isEditing: boolean
}

/**
 * What the agent's program doesn't find out about a line: for what a pattern stands, where links lead, and what one command
 * does to the next. Nothing where it may decide.
 */
export async function findDoubt(line: string, { folder, ...reach }: Reach): Promise<Doubt | undefined> {
  // These characters stand for quoted patterns here.
  if (toText(line) !== line) return UNKNOWN
  const commands = readLine(line)
  if (!commands.every(isKnown) || misleadsGit(commands)) return UNKNOWN
  const [reading, editing] = await Promise.all([reach.roots, reach.editable].map(LinkSearch.open))
  let places = [folder]
  for (const command of commands) {
    for (const place of places) {
      const doubt =
        (await findRead(reading!, place, command)) ?? (await findEdited(editing!, reading!, place, command))
      if (doubt) return doubt
    }
    if (command.program !== 'cd') continue
    const [target = ''] = command.words
    // "-" and "+1" are folders in which the shell was before.
    if (places.length > 1 || mayBePattern(target) || /^[-+]/.test(target)) return UNKNOWN
    // Shells shorten a path first, and follow its links only if that leads nowhere. Without such a folder they stay.
    places = [folder, path.resolve(folder, toText(target)), joinUnshortened(folder, toText(target))]
  }
  return undefined
}

// ---- reading the line ---------------------------------------------------------------------------------------

/** What is quoted, then "2>&1" and what is thrown away, then other files. */
const QUOTED_QUIET_OR_FILE =
  /(\\[^]|'[^']*'|"(?:\\[^]|[^"\\])*")|((?:(?<=^|(?<!\\)[\s;|])\d)?>(?:&\d|>?[ \t]*\/dev\/null)(?=[\s;|]|$))|[<>]+/g

/** Files that the shell itself reads or writes are commands of their own: "sort < a" is "sort" and "< a". */
function readLine(line: string): Command[] {
  const separated = line.replace(QUOTED_QUIET_OR_FILE, (part, quoted?: string, quiet?: string) =>
    quiet ? '' : (quoted ?? `\n'${part.includes('>') ? '>' : '<'}' `),
  )
  return readCommands('Bash', separated).map((written) => {
    // "timeout 5 ls" is "ls".
    const isLimited = written[0] === 'timeout' && /^\d+[smh]?$/.test(written[1] ?? '')
    const [program = '', ...words] = isLimited ? written.slice(2) : written
    const text = [program, ...words].map(toText).join(' ')
    return { program, words, text, isEditing: EDITING.test(text) || REPLACING.test(text) }
  })
}

const isFile = ({ program }: Command): boolean => /^[<>]$/.test(program)

function isKnown(command: Command): boolean {
  const { text, words } = command
  // What stands behind the file belongs to the command before it.
  if (isFile(command)) return words.length === 1
  // On a Mac "sed -i" takes the script for the name of a copy, and the file for the script.
  return KNOWN.test(text) && !UNSEEN.test(text) && !(isMac && REPLACING.test(text))
}

/** What a line has just made can be the settings of a repository, by which git runs programs. */
const misleadsGit = (commands: readonly Command[]): boolean =>
  commands.some(({ isEditing }) => isEditing) &&
  commands.some(({ program }) => program === 'git') &&
  commands.filter((command) => !isFile(command)).length > 1

// ---- what is read -------------------------------------------------------------------------------------------

async function findRead(search: LinkSearch, place: string, command: Command): Promise<Doubt | undefined> {
  const { program, words, text } = command
  for (const name of ['.', ...listNamed(command)]) {
    const outside = await search.follow(place, name)
    if (outside !== undefined) return { outside }
  }
  for (const pattern of words.filter(mayBePattern)) {
    if (pattern === '.*' && /^ls.* -\w*d/s.test(text)) continue // It shows names alone.
    const doubt = await findMatched(search, place, pattern)
    if (doubt) return doubt
  }
  const link = FOLLOWING.test(text) && (await search.below(place, words, program !== 'diff'))
  return link ? { outside: await nearestExistingRealPath(link) } : undefined
}

const LONGEST_PATH = 4096

/** All that a program could take for the name of a file or folder. */
function listNamed({ program, words }: Command): string[] {
  if (SAYING.test(program)) return []
  const texts = words.map(toText)
  // The first word is what it looks for, unless an option says that.
  const isSearching =
    /^(?:[ef]?grep|rg)$/.test(program) && !texts.some((word) => /^-(?:\w*[ef]|-[fr])/.test(word))
  const searched =
    isSearching && texts.findIndex((word, index) => !/^-./s.test(word) || texts[index - 1] === '--')
  return texts
    .filter((_, index) => index !== searched)
    .flatMap((word) => [
      word,
      // The value of an option stands behind "=", or right behind its letter.
      ...Array.from(word, (_, index) => word.slice(index + 1)).filter(
        (value, index) => value !== '/' && (word[index] === '=' || (index > 0 && /^-[^-]/.test(word))),
      ),
    ])
    .filter((name) => name !== '' && name.length <= LONGEST_PATH)
}

/** What a shell puts in the place of a pattern. */
async function findMatched(search: LinkSearch, place: string, pattern: string): Promise<Doubt | undefined> {
  const [, folder = '', names = ''] = /^((?:[^/*?[~^#]*\/)*)(.*)$/s.exec(pattern)!
  // To older shells, ".*" is also the folder above.
  if (names.split('/').some((name) => name.startsWith('.') && mayStandFor(name, '..'))) return UNKNOWN
  const outside = folder && (await search.follow(place, toText(folder)))
  if (outside) return { outside }
  const base = await fs.realpath(joinUnshortened(place, toText(folder))).catch(() => undefined)
  if (base === undefined) return undefined // There is nothing to match.
  // Some programs take such a name for an option, or for a file that has more of them.
  const first = folder ? [] : await listMatching(base, names.split('/', 1)[0]!)
  if (first.some((found) => /^[-@]/.test(found.name))) return UNKNOWN
  const link = await search.expand(base, names)
  return link ? { outside: await nearestExistingRealPath(link) } : undefined
}

// ---- what is edited -----------------------------------------------------------------------------------------

async function findEdited(
  editing: LinkSearch,
  reading: LinkSearch,
  place: string,
  command: Command,
): Promise<Doubt | undefined> {
  if (!command.isEditing) return undefined
  for (const written of command.words.filter((word) => isFile(command) || !/^-./.test(word))) {
    const name = toText(written)
    // Behind a link, ".." is not where the link stands. And the next command may take such a name for an option.
    if (mayBePattern(written) || /(?:^|\/)(?:[-@]|\.\.(?:\/|$))/.test(name)) return UNKNOWN
    const target = await findTarget(path.resolve(place, name))
    if (!editing.isInside(target)) return reading.isInside(target) ? UNKNOWN : { outside: target }
  }
  return undefined
}
