import fs from 'node:fs/promises'
import path from 'node:path'

import { isFolder, isThere } from '../../core/fs'
import { isPattern, listMatching, readCommands, startsAnother, toPath, toText } from './shellWords'

/** What commands do to files, where the person lets an agent edit them unasked. */

const DELETING = /^(?:rm|unlink|shred|del|erase|rd|ri|remove-item)$/i

/** For good, past the trash. */
export const deletesFiles = (shell: string, command: string): boolean =>
  readCommands(shell, command).some(([program, ...words]) =>
    // Among the words of "timeout -s KILL 5 rm a" only that program itself can tell for certain which one it will start.
    [program!, ...(startsAnother(program!) ? words : [])].some(
      (name) => DELETING.test(name) || (shell === 'PowerShell' && /^rmdir$/i.test(name)),
    ),
  )

/**
 * Whether a line moves files, and makes folders for them, in places that may be edited, and replaces nothing. False also
 * where that can't be told for certain.
 */
export async function onlyMovesFiles(
  command: string,
  folder: string,
  mayEdit: (place: string) => Promise<boolean>,
): Promise<boolean> {
  if (!isPlain(command)) return false
  const made = new Set<string>()
  const touched: string[] = []
  for (const [program, ...words] of readCommands('Bash', command)) {
    const names = words.filter((word) => !word.startsWith('-'))
    const options = words.filter((word) => word.startsWith('-'))
    if (options.some((option) => !/^-[finpv]+$/.test(option)) || names.length === 0) return false
    if (names.some((name) => isPattern(path.dirname(name)))) return false
    if (program === 'mkdir') {
      if (names.some(isPattern)) return false
      for (const name of names) made.add(path.resolve(folder, toText(name)))
      continue
    }
    const target = path.resolve(folder, toText(names.at(-1)!))
    if (program !== 'mv' || names.length < 2 || isPattern(names.at(-1)!)) return false
    const sources = (await Promise.all(names.slice(0, -1).map((name) => expand(folder, name)))).flat()
    const isInto = made.has(target) || (await isFolder(target))
    if (!isInto && sources.length > 1) return false
    for (const source of sources) {
      const place = isInto ? path.join(target, path.basename(source)) : target
      if (made.has(place) || isThere(place)) return false
      if (await carriesMore(source)) return false
      made.add(place)
      touched.push(source, place)
    }
  }
  return touched.length > 0 && (await Promise.all([...touched, ...made].map(mayEdit))).every(Boolean)
}

/** Elsewhere a link leads elsewhere, and a repository may be what another one looks for there. */
async function carriesMore(source: string): Promise<boolean> {
  if ((await fs.lstat(source).catch(() => undefined))?.isSymbolicLink()) return true
  const entries = await fs.readdir(source, { withFileTypes: true, recursive: true }).catch(() => [])
  return entries.some((entry) => entry.isSymbolicLink() || entry.name === '.git')
}

/** Outside of quotes only names and patterns, and commands after each other. */
function isPlain(command: string): boolean {
  const unquoted = command.replace(/'[^']*'|"[^"\\$`]*"|\\[ '"()&]/g, '')
  return !/["'$`|<>(){}[\]~^#!\\]|(?<!&)&(?!&)|(?:^|\s)=/.test(unquoted)
}

async function expand(folder: string, name: string): Promise<string[]> {
  if (!isPattern(name)) return [path.resolve(folder, toText(name))]
  const [parent, pattern] = [path.dirname(name), path.basename(name)]
  const places = await listMatching(path.resolve(folder, toText(parent)), pattern)
  return places.filter(({ name }) => pattern.startsWith('.') || !name.startsWith('.')).map(toPath)
}
