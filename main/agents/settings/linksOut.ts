import type { Dirent } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { isNodeError, isPathInside } from '../../core/fs'
import { isLinux, isWin } from '../../core/platform'
import { isMissing, nearestExistingRealPath } from '../../files/pathGuards'
import { isPattern, listMatching, mayBePattern, programOf, readCommands, toPath, toText } from './shellWords'

interface ShellCall {
  command: string
  /** In which it begins. */
  folder: string
  /** What may be read unasked. */
  roots: readonly string[]
}

/** Beyond them nobody waits for the end of the search. */
const MOST_FOLDERS = 50_000
/** On one way, with those of its links. */
const MOST_STEPS = 2000

/**
 * A link through which a command of PowerShell reads elsewhere without naming it: names are put in the place of "*", and
 * some programs follow all links below a folder. The agent's own program judges only the words as they are written.
 */
export async function findLinkOut({ command, folder, roots }: ShellCall): Promise<string | undefined> {
  const search = await LinkSearch.open(roots)
  let place = folder
  for (const words of readCommands('PowerShell', command)) {
    for (const word of words) {
      const found = isPattern(word) && (await search.expand(place, word))
      if (found) return found
    }
    const found = followsLinks(words) && (await search.below(place, words.slice(1)))
    if (found) return found
    if (/^(?:cd|chdir|pushd|sl|set-location)$/i.test(words[0]!))
      place = path.resolve(place, toText(words.at(-1)!))
  }
  return undefined
}

// ---- who goes through links --------------------------------------------------------------------------------

/** The options by which programs go through links. Whoever isn't named here does so by those of "others". */
const FOLLOWING: Readonly<Record<string, RegExp>> = {
  diff: /^(?:-[a-zA-Z0-9]*r|--rec)/,
  tree: /^-[a-zA-Z]*l/,
  ls: /^(?:-[a-zA-Z0-9]*L|--deref)/,
  git: /^$/,
  curl: /^$/,
  others: /^(?:-[a-zA-Z0-9]*[RL]|-follow|--follow|--deref)/,
}

function followsLinks(words: readonly string[]): boolean {
  const program = programOf(words)
  const following = FOLLOWING[Object.hasOwn(FOLLOWING, program) ? program : 'others']!
  return words.some((word) => following.test(word))
}

// ---- the way through the folders ----------------------------------------------------------------------------

export class LinkSearch {
  private constructor(private readonly roots: readonly string[]) {}

  /** For what leads out of these folders. */
  static open = async (roots: readonly string[]): Promise<LinkSearch> =>
    new LinkSearch(await Promise.all(roots.map(nearestExistingRealPath)))

  isInside = (target: string): boolean => this.roots.some((root) => isPathInside(target, root))

  /** Where a name leads, if that is outside. */
  async follow(place: string, name: string): Promise<string | undefined> {
    const target = joinUnshortened(place, name)
    if (target === '/dev/null') return undefined
    if (isIllegible(target)) return target
    // Git Bash has folders of its own. Whoever asks for one of another computer has already told it who they are.
    if (isWin && /^(?:[\\/]{2}|\/(?:dev|etc|home|proc|tmp|usr|var)(?:\/|$))/.test(target)) return target
    const real = await realPath(target)
    if (real !== undefined) {
      const there = real !== target && (await dependsOnProgram(target)) ? PROGRAMS : real
      return this.isInside(there) ? undefined : there
    }
    // What isn't there for us may be there for others, by a link such as "/proc/self/cwd" on the way.
    for (let way = target; way; way = way.slice(0, Math.max(way.lastIndexOf('/'), 0))) {
      const there = await realPath(way)
      // A program that begins only now has its surroundings there.
      if (there === PROGRAMS) return target
      if (there !== undefined) return this.isInside(there) || there === path.resolve(way) ? undefined : there
      if (await isLink(way)) return way
    }
    return undefined
  }

  /** The first link out among all that the shell meets on its way to what a pattern stands for. */
  async expand(place: string, word: string): Promise<string | undefined> {
    // Some shells take this for all folders below.
    if (word.includes('**')) return this.below(place, [word.replace(/[^/]*\*\*.*$/s, '') || '.'])
    const { root } = path.parse(word)
    let places = [path.resolve(place, root)]
    for (const segment of word.slice(root.length).split('/')) {
      let links: string[]
      if (mayBePattern(segment)) {
        const entries = (await Promise.all(places.map((folder) => listMatching(folder, segment)))).flat()
        places = entries.map(toPath)
        links = entries.filter(mayLeadOut).map(toPath)
      } else {
        places = places.map((folder) => path.join(folder, toText(segment)))
        const areLinks = await Promise.all(places.map(isLink))
        links = places.filter((_, index) => areLinks[index])
      }
      const found = await this.findOut(links)
      if (found || places.length > MOST_FOLDERS) return found ?? toText(word)
    }
    return undefined
  }

  /** The first link out below the folders among these words, or below the present one when there are none. */
  async below(place: string, words: readonly string[], orHere = true): Promise<string | undefined> {
    const named = await keepFolders(
      place,
      words.map((word) => (isPattern(word) ? word.replace(/[^/]*[*?[].*$/s, '') || '.' : toText(word))),
    )
    const waiting = named.length > 0 || !orHere ? named : [place]
    const seen = new Set(waiting)
    for (const folder of waiting) {
      const entries = await fs.readdir(folder, { withFileTypes: true }).catch(() => [])
      const links = entries.filter(mayLeadOut).map(toPath)
      const found = await this.findOut(links)
      if (found || seen.size > MOST_FOLDERS) return found ?? folder
      const folders = entries.filter((entry) => entry.isDirectory()).map(toPath)
      for (const next of [...folders, ...(await keepFolders(folder, links))]) {
        if (!seen.has(next)) waiting.push(next)
        seen.add(next)
      }
    }
    return undefined
  }

  private async findOut(links: readonly string[]): Promise<string | undefined> {
    const targets = await Promise.all(links.map(findTarget))
    return links.find((link, index) => isIllegible(link) || !this.isInside(targets[index]!))
  }
}

/** Signs of another time or system: we can't ask for what is called so, but a shell can. */
export const isIllegible = (name: string): boolean => name.includes('\uFFFD')

const mayLeadOut = (entry: Dirent): boolean =>
  entry.isSymbolicLink() || (isIllegible(entry.name) && !entry.isFile())

/** Where Linux shows each program itself, and so the same path leads each one elsewhere. */
const PROGRAMS = '/proc'

/** With all links followed, also where nothing is yet. */
export async function findTarget(target: string): Promise<string> {
  const absolute = path.resolve(target)
  const real = await nearestExistingRealPath(absolute)
  return real !== absolute && (await dependsOnProgram(absolute)) ? PROGRAMS : real
}

/** By a link such as "/proc/self/cwd" on the way. */
async function dependsOnProgram(target: string): Promise<boolean> {
  if (!isLinux) return false
  const waiting = target.split('/')
  let place = ''
  for (let steps = 0; waiting.length > 0 && steps < MOST_STEPS; steps++) {
    const name = waiting.shift()!
    if (name === '' || name === '.') continue
    const next = name === '..' ? path.dirname(place || '/') : `${place}/${name}`
    if (next === PROGRAMS || isIllegible(next)) return true
    const link = name === '..' ? undefined : await fs.readlink(next).catch(() => undefined)
    if (link === undefined) place = next === '/' ? '' : next
    else {
      waiting.unshift(...link.split('/'))
      if (link.startsWith('/')) place = ''
    }
  }
  return waiting.length > 0
}

/** Behind a link, ".." is not where the link stands. */
export function joinUnshortened(place: string, name: string): string {
  // Git Bash has its own names for the drives.
  const native = isWin ? name.replace(/^(?:\/cygdrive)?\/([a-z])(?:\/|$)/i, '$1:/') : name
  return path.isAbsolute(native) ? native : `${place}/${native}`
}

/** Nothing where nothing is. */
async function realPath(target: string): Promise<string | undefined> {
  try {
    return await fs.realpath(target)
  } catch (error) {
    if (isMissing(error) || isNodeError(error, 'ENAMETOOLONG') || isNodeError(error, 'ELOOP'))
      return undefined
    return target
  }
}

const isLink = (target: string) =>
  fs.lstat(target).then(
    (stats) => stats.isSymbolicLink(),
    () => false,
  )

/** With links followed. */
async function keepFolders(place: string, names: readonly string[]): Promise<string[]> {
  const folders = await Promise.all(
    names.map(async (name) => {
      const folder = await fs.realpath(path.resolve(place, name)).catch(() => undefined)
      return folder && (await fs.stat(folder)).isDirectory() ? folder : undefined
    }),
  )
  return folders.filter((folder) => folder !== undefined)
}
