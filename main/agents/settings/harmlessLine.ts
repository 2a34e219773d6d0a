import fs from 'node:fs/promises'
import path from 'node:path'

import { isFolder, isThere } from '../../core/fs'
import { nearestExistingRealPath } from '../../files/pathGuards'
import { followsLinks, isOption, judgeProgram, listPlaces } from './knownPrograms'
import { findTarget, joinUnshortened, LinkSearch } from './linksOut'
import { type PlainCommand, readPlainLine } from './plainLine'
import { listMatching, mayBePattern, mayStandFor, toText } from './shellWords'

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

/** Each is looked at for every word. */
const MOST_PLACES = 20

/**
 * Nothing when a line only looks at what may be read, or edits what may be edited. It passes only where all of it is known:
 * a list of what is dangerous would never be complete.
 */
export async function findDoubt(line: string, { folder, ...reach }: Reach): Promise<Doubt | undefined> {
  const steps = readPlainLine(line)?.map(judgeStep)
  if (!steps || !steps.every(({ kind }) => kind) || misleadsGit(steps)) return UNKNOWN
  const [reading, editing] = await Promise.all([reach.roots, reach.editable].map(LinkSearch.open))
  const beginning = await reading!.follow(folder, '.')
  if (beginning !== undefined) return { outside: beginning }
  /** In which the next command may find itself. */
  let places = [folder]
  for (const [index, step] of steps.entries()) {
    if (step.program === 'git' && !(await isOneFolder([folder, ...places]))) return UNKNOWN
    for (const place of places) {
      const doubt =
        (await findRead(reading!, place, step)) ?? (await findEdited(editing!, reading!, place, step.edited))
      if (doubt) return doubt
    }
    if (step.program !== 'cd') continue
    const moved = await listFolders(places, toText(step.words[0]!))
    if (moved.length === 0) return UNKNOWN
    for (const place of moved) {
      const outside = await reading!.follow(place, '.')
      if (outside !== undefined) return { outside }
    }
    // A later one may not have run.
    places = [...new Set(index === 0 && step.next === '&&' ? moved : [...places, ...moved])]
    if (places.length > MOST_PLACES) return UNKNOWN
  }
  return undefined
}

interface Step extends PlainCommand {
  kind: ReturnType<typeof judgeProgram>
  /** The names of what it makes or changes. */
  edited: string[]
}

function judgeStep(command: PlainCommand): Step {
  const [limit = '', ...started] = command.words
  // "timeout 5 ls" is "ls". But nobody else can move the shell.
  const isLimited = command.program === 'timeout' && /^\d+[smh]?$/.test(limit) && started[0] !== 'cd'
  const [program = '', ...words] = isLimited ? started : [command.program, ...command.words]
  const kind = obeysNames(program, words) ? undefined : judgeProgram(program, words.map(toText))
  const named = kind === 'edits' ? words.filter((word) => !isOption(word)) : []
  // Into a folder it copies by the old name, where a link may stand.
  const copied = program === 'cp' ? named.map((name) => `${named.at(-1)}/${path.posix.basename(name)}`) : []
  return { ...command, program, words, kind, edited: [...named, ...copied, ...command.outputs] }
}

/** Whether a pattern stands where a program is told what to do: somebody may have named a file after that. */
function obeysNames(program: string, words: readonly string[]): boolean {
  const [first = ''] = words.filter((word) => !isOption(word))
  if (program === 'sed') return mayBePattern(first)
  if (program === 'jq') return words.some(mayBePattern) && (mayBePattern(first) || words.includes('--arg'))
  return /^(?:printf|uniq)$/.test(program) && words.some(mayBePattern)
}

/** What a line has just made can be the settings of a repository, by which git runs programs. */
function misleadsGit(steps: readonly Step[]): boolean {
  const asking = steps.filter(({ program }) => program === 'git')
  const editing = steps.filter(({ edited }) => edited.length > 0)
  return asking.length > 0 && editing.some((step) => asking.length > 1 || step !== asking[0])
}

// ---- what is read -------------------------------------------------------------------------------------------

async function findRead(
  search: LinkSearch,
  place: string,
  { program, words, inputs }: PlainCommand,
): Promise<Doubt | undefined> {
  const texts = words.map(toText)
  for (const name of [...listPlaces(program, texts), ...inputs.map(toText)]) {
    const outside = await search.follow(place, name)
    if (outside !== undefined) return { outside }
  }
  // To some shells, what isn't there is a connection.
  const areThere = inputs.map((name) => isThere(joinUnshortened(place, toText(name))))
  if (!areThere.every(Boolean)) return UNKNOWN
  const showsNames = program === 'ls' && texts.some((word) => /^-\w*d/.test(word))
  for (const pattern of [...words, ...inputs].filter(mayBePattern)) {
    if (showsNames && pattern === '.*') continue
    const doubt = await findMatched(search, place, pattern)
    if (doubt) return doubt
  }
  const following = followsLinks(program, texts)
  const link = following && (await search.below(place, words, following === 'all'))
  return link ? { outside: await nearestExistingRealPath(link) } : undefined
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
  edited: readonly string[],
): Promise<Doubt | undefined> {
  for (const written of edited) {
    const name = toText(written)
    // Behind a link, ".." is not where the link stands. And a pattern may stand for what is new, which others take for options.
    if (mayBePattern(written) || /(?:^|\/)(?:[-@]|\.\.(?:\/|$))/.test(name)) return UNKNOWN
    const target = await findTarget(path.resolve(place, name))
    if (!editing.isInside(target)) return reading.isInside(target) ? UNKNOWN : { outside: target }
    // There are settings by which other commands run programs.
    if (/[\\/]\.git(?:[\\/]|$)/i.test(target)) return UNKNOWN
  }
  return undefined
}

// ---- folders ------------------------------------------------------------------------------------------------

/** To which "cd" may lead: shells shorten a path first, and follow its links only if that leads nowhere. */
async function listFolders(places: readonly string[], name: string): Promise<string[]> {
  const targets = places.flatMap((place) => [path.resolve(place, name), joinUnshortened(place, name)])
  const areThere = await Promise.all(targets.map(isFolder))
  return targets.filter((_, index) => areThere[index])
}

async function isOneFolder(places: readonly string[]): Promise<boolean> {
  return new Set(await Promise.all(places.map((place) => fs.realpath(place)))).size === 1
}
