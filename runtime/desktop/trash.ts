import { lstat, mkdir, open, rename, rm, stat, type FileHandle } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'

/**
 * Moves a file or folder to the trash as Linux desktops keep it: the thing itself in "files", where it came
 * from in "info". Things on another disk go to a trash on that disk, since moving must stay a rename.
 */
export async function moveToTrash(item: string): Promise<void> {
  const { trash, originalPath } = await trashFor(item)
  await mkdir(path.join(trash, 'files'), { recursive: true, mode: 0o700 })
  await mkdir(path.join(trash, 'info'), { recursive: true, mode: 0o700 })
  const { name, info, infoFile } = await reserveName(trash, path.basename(item))
  try {
    await info.writeFile(
      `[Trash Info]\nPath=${encodePath(originalPath)}\nDeletionDate=${localTime(new Date())}\n`,
    )
    await rename(item, path.join(trash, 'files', name))
  } catch (error) {
    await rm(infoFile, { force: true })
    throw error
  } finally {
    await info.close()
  }
}

interface Trash {
  trash: string
  /** As the trash records it: whole in the home trash, from the disk's top folder elsewhere. */
  originalPath: string
}

async function trashFor(item: string): Promise<Trash> {
  const dataHome = process.env.XDG_DATA_HOME || path.join(os.homedir(), '.local', 'share')
  const homeTrash = path.join(dataHome, 'Trash')
  const { dev } = await lstat(item)
  if (dev === (await deviceOf(homeTrash))) return { trash: homeTrash, originalPath: item }
  const top = await topFolder(path.dirname(item), dev)
  return { trash: await trashOnDisk(top), originalPath: path.relative(top, item) }
}

/** The device of a folder that may not exist yet: that of its nearest existing parent. */
async function deviceOf(folder: string): Promise<number> {
  try {
    return (await stat(folder)).dev
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return deviceOf(path.dirname(folder))
  }
}

async function topFolder(folder: string, device: number): Promise<string> {
  const parent = path.dirname(folder)
  return parent !== folder && (await stat(parent)).dev === device ? topFolder(parent, device) : folder
}

/** An administrator may have made one trash for all users; it counts only when nobody can tamper with it. */
async function trashOnDisk(top: string): Promise<string> {
  const user = String(process.getuid?.() ?? 0)
  const shared = path.join(top, '.Trash')
  const found = await lstat(shared).catch(() => null)
  const isSticky = found?.isDirectory() && (found.mode & 0o1000) !== 0
  return isSticky ? path.join(shared, user) : path.join(top, `.Trash-${user}`)
}

const LONGEST_NAME = 255 - '.trashinfo'.length

/** Creating the info file reserves the name, so that two things called alike never meet. */
async function reserveName(trash: string, original: string) {
  const { name: stem, ext } = path.parse(original)
  for (let attempt = 1; ; attempt++) {
    const ending = attempt === 1 ? ext : `.${attempt}${ext}`
    const name = `${shorten(stem, LONGEST_NAME - Buffer.byteLength(ending))}${ending}`
    const infoFile = path.join(trash, 'info', `${name}.trashinfo`)
    const info = await openNew(infoFile)
    if (!info) continue
    const isFree = await lstat(path.join(trash, 'files', name)).then(
      () => false,
      () => true,
    )
    if (isFree) return { name, info, infoFile }
    // A thing whose info file was lost keeps its place.
    await info.close()
    await rm(infoFile)
  }
}

async function openNew(file: string): Promise<FileHandle | null> {
  try {
    return await open(file, 'wx', 0o600)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return null
    throw error
  }
}

/** A character cut in two is left out. */
const shorten = (text: string, bytes: number) =>
  Buffer.from(text)
    .subarray(0, bytes)
    .toString()
    .replace(/\uFFFD$/, '')

const encodePath = (plain: string) => plain.split('/').map(encodeURIComponent).join('/')

function localTime(date: Date): string {
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
}
