import { access, mkdir, readdir, stat } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { getPath } from '../../instance/index'
import { fillText, texts } from './texts'

/** What the file picker shows of a file system. */
export interface Folder {
  path: string
  /** From the root down to the folder itself. */
  parents: { name: string; path: string }[]
  entries: { name: string; isFolder: boolean; size: number; modified: number }[]
  /** Why the folder shows nothing. */
  problem: string | null
  /** The file that the path named. */
  selects?: string
}

export interface Place {
  name: string
  path: string
  icon: 'home' | 'desktop' | 'documents' | 'pictures' | 'downloads' | 'disk'
}

/** Large folders are read in parts, so that they hold up nothing else. */
const AT_ONCE = 250

const hasCode = (error: unknown, ...codes: string[]) =>
  codes.includes((error as NodeJS.ErrnoException).code ?? '')

/** A path as people type it. */
const expand = (typed: string): string => path.resolve(typed.replace(/^~(?=$|[/\\])/, os.homedir()))

export async function listFolder(typed: string): Promise<Folder> {
  const folder = expand(typed)
  const found = { path: folder, parents: parentsOf(folder), entries: [], problem: null }
  try {
    const names = await readdir(folder)
    const entries: (Folder['entries'][number] | null)[] = []
    while (entries.length < names.length) {
      const some = names.slice(entries.length, entries.length + AT_ONCE)
      entries.push(...(await Promise.all(some.map((name) => describe(folder, name)))))
    }
    return { ...found, entries: entries.filter((entry) => entry !== null) }
  } catch (error) {
    if (hasCode(error, 'ENOTDIR'))
      return { ...(await listFolder(path.dirname(folder))), selects: path.basename(folder) }
    return { ...found, problem: hasCode(error, 'ENOENT') ? texts.missingFolder : texts.unreadableFolder }
  }
}

async function describe(folder: string, name: string): Promise<Folder['entries'][number] | null> {
  try {
    const found = await stat(path.join(folder, name))
    return { name, isFolder: found.isDirectory(), size: found.size, modified: found.mtimeMs }
  } catch {
    return null // A link that leads nowhere, or a file that just went.
  }
}

function parentsOf(folder: string): Folder['parents'] {
  const parent = path.dirname(folder)
  if (parent === folder) return [{ name: folder, path: folder }]
  return [...parentsOf(parent), { name: path.basename(folder), path: folder }]
}

export async function createFolder(parent: string, name: string): Promise<string> {
  const folder = path.join(parent, path.basename(name))
  try {
    await mkdir(folder)
  } catch (error) {
    const text = hasCode(error, 'EEXIST') ? fillText(texts.folderExists, name) : texts.folderFailed
    throw new Error(text, { cause: error })
  }
  return folder
}

type SaveTarget =
  | { kind: 'new' | 'existing'; path: string; name: string }
  | { kind: 'folder'; path: string }
  | { kind: 'invalid'; problem: string }

/** Where a typed name leads: names may be whole paths, and get the ending of the chosen file type. */
export async function findSaveTarget(
  folder: string,
  typed: string,
  extensions: string[],
): Promise<SaveTarget> {
  const plain = path.resolve(folder, /^~(?=$|[/\\])/.test(typed) ? expand(typed) : typed)
  if (await isFolder(plain)) return { kind: 'folder', path: plain }
  const [extension = '*'] = extensions
  const fits =
    extension === '*' || extensions.some((end) => plain.toLowerCase().endsWith(`.${end.toLowerCase()}`))
  const target = fits ? plain : `${plain}.${extension}`
  if (!(await isFolder(path.dirname(target)))) return { kind: 'invalid', problem: texts.missingFolder }
  const exists = await access(target).then(
    () => true,
    () => false,
  )
  return { kind: exists ? 'existing' : 'new', path: target, name: path.basename(target) }
}

async function isFolder(candidate: string): Promise<boolean> {
  try {
    return (await stat(candidate)).isDirectory()
  } catch {
    return false // Absent: no folder.
  }
}

/** Windows looks half a minute for a drive of a network that is out of reach; until then it counts as there. */
const ANSWER_MS = 500
const isThere = (place: string) => Promise.race([isFolder(place), delay(ANSWER_MS, true, { ref: false })])

/** The user's own folders, then the disks. */
export async function findPlaces(): Promise<Place[]> {
  const own = (['home', 'desktop', 'documents', 'pictures', 'downloads'] as const).map((icon) => ({
    icon,
    name: texts[icon],
    path: getPath(icon, ''),
  }))
  const there = await Promise.all(own.map((place) => isThere(place.path)))
  return [...own.filter((_place, index) => there[index]), ...(await findDisks())]
}

async function findDisks(): Promise<Place[]> {
  if (process.platform === 'win32') {
    const letters = Array.from({ length: 26 }, (_, index) => `${String.fromCharCode(65 + index)}:\\`)
    const there = await Promise.all(letters.map(isThere))
    return letters
      .filter((_disk, index) => there[index])
      .map((disk) => ({ icon: 'disk', name: disk, path: disk }))
  }
  const user = process.env.USER ?? ''
  const roots = process.platform === 'darwin' ? ['/Volumes'] : [`/media/${user}`, `/run/media/${user}`]
  const disks = await Promise.all(
    roots.map(async (root) => {
      const names = await readdir(root).catch(() => []) // No disk was ever plugged in.
      return names.map((name): Place => ({ icon: 'disk', name, path: path.join(root, name) }))
    }),
  )
  return [{ icon: 'disk', name: texts.computer, path: path.parse(os.homedir()).root }, ...disks.flat()]
}
