import { sanitizeFilenameBefore } from '@shared/data/file'
import { toNoteName } from '@shared/data/note'

import { changePlaceOfEditedFiles, getFileEditSessions } from '@renderer/hooks/fileEdit'
import { ipcApi } from '@renderer/services/ipcApi'

import { normalizePathValue, type NotesTreeNode } from './noteNodes'

/** What happens to the files of notes on the disk. */

export const folderOf = (path: string): string =>
  normalizePathValue(path).slice(0, normalizePathValue(path).lastIndexOf('/'))

/** What the note says now, with what was only just typed. */
export async function readNote(path: string): Promise<string> {
  const session = getFileEditSessions().find((open) => {
    const { handle } = open.getState()
    return handle.kind === 'path' && normalizePathValue(handle.path) === path
  })
  session?.take()
  return session?.getState().draft ?? window.api.file.readExternal(path)
}

export const addNote = (folder: string, name: string, text = ''): Promise<string> =>
  ipcApi.request('notes.create', { folder, name, text })

export async function addDir(folder: string, name: string): Promise<string> {
  const { safeName } = await window.api.file.checkFileName(folder, toNoteName(name), false)
  return normalizePathValue(await window.api.file.mkdir(`${folder}/${safeName}`))
}

const endingOf = ({ type, externalPath }: NotesTreeNode): string =>
  type === 'folder' ? '' : (/\.(?:md|markdown)$/i.exec(externalPath)?.[0] ?? '.md')

/** A free path in the folder: "Plan.md", "Plan1.md" … The file keeps its ending. */
async function findPlace(node: NotesTreeNode, folder: string, name: string): Promise<string> {
  const ending = endingOf(node)
  const stem = name.toLowerCase().endsWith(ending.toLowerCase())
    ? name.slice(0, name.length - ending.length)
    : name
  const isOwnName = (wanted: string) =>
    `${folder}/${wanted}`.toLowerCase() === node.externalPath.toLowerCase()
  for (let count = 0; ; count += 1) {
    const wanted = sanitizeFilenameBefore(toNoteName(stem), `${count || ''}${ending}`)
    // Where letter case doesn't count, the file itself would seem to stand in the way.
    if (isOwnName(wanted)) return `${folder}/${wanted}`
    const { safeName } = await window.api.file.checkFileName(folder, wanted, false)
    if (safeName === wanted) return `${folder}/${wanted}`
  }
}

interface Change {
  folder?: string
  name?: string
  /** What else must follow; when it fails, the file goes back. */
  follow: (from: string, to: string) => Promise<void>
}

/** Gives a note or folder another name or place, never that of another one. Answers where it is now. */
export async function relocate(
  node: NotesTreeNode,
  { folder = folderOf(node.externalPath), name = node.name, follow }: Change,
): Promise<string> {
  const from = node.externalPath
  const to = await findPlace(node, folder, name)
  if (to === from) return from
  const { file } = window.api
  const move = node.type === 'file' ? file.move : file.moveDir
  await changePlaceOfEditedFiles(from, async () => {
    await move(from, to)
    try {
      await follow(from, to)
    } catch (error) {
      await move(to, from)
      throw error
    }
    return to
  })
  return to
}

/** Into the system's trash, with all that lies below. */
export async function delNode({ type, externalPath }: NotesTreeNode): Promise<void> {
  const { file } = window.api
  await changePlaceOfEditedFiles(externalPath, async () => {
    await (type === 'file' ? file.deleteExternalFile : file.deleteExternalDir)(externalPath)
    return undefined
  })
}
