import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { fetchNoteSummary } from '@renderer/services/generate/generate'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure, telling } from '@renderer/services/tellFailure'

import { delNode, folderOf, readNote, relocate } from './noteFiles'
import { findNode, type NotesTreeNode, toNode } from './noteNodes'
import { type UploadedFile, uploadNotes } from './uploadNotes'
import type { useCreation } from './useCreation'
import type { useFolding } from './useFolding'
import type { useNote } from './useNote'
import type { useNotesTree } from './useNotesTree'
import type { useOpenNote } from './useOpenNote'

const logger = loggerService.withContext('NotesPage')

export type NoteDropPosition = 'before' | 'inside' | 'after'

const NEWLY_NAMED_MS = 700

const without = (ids: ReadonlySet<string>, id: string) => new Set([...ids].filter((other) => other !== id))

interface Surroundings {
  folder: string | undefined
  tree: ReturnType<typeof useNotesTree>
  records: ReturnType<typeof useNote>
  opening: ReturnType<typeof useOpenNote>
  newNode: ReturnType<typeof useCreation>['newNode']
  setExpanded: ReturnType<typeof useFolding>['setExpanded']
}

/** What can be done with notes and folders that are there. */
export function useNoteActions({ folder, tree, records, opening, newNode, setExpanded }: Surroundings) {
  const { t } = useTranslation()
  const { nodes, treeId, reorder } = tree
  const [busyIds, setBusyIds] = useState<ReadonlySet<string>>(new Set())
  /** Notes that a model has just named. */
  const [newlyNamedIds, setNewlyNamedIds] = useState<ReadonlySet<string>>(new Set())

  const follow = (node: NotesTreeNode) => (from: string, to: string) =>
    records.rewritePath(from, to, node.type === 'folder')
  /** So that the tree shows one change and not two. It would find out by itself as well. */
  const tellTree = async (oldPath: string, newPath: string) => {
    if (!treeId || oldPath === newPath) return
    const newName = newPath.slice(newPath.lastIndexOf('/') + 1)
    await ipcApi
      .request('file.tree.rename', { treeId, oldPath, newName })
      .catch((cause: unknown) => logger.warn('Failed to notify tree of rename', { cause }))
  }
  /** Answers where the node is now; nothing when it could not be renamed. */
  const rename = async (id: string, name: string): Promise<string | undefined> => {
    const path = id === newNode?.id ? await newNode.made : id
    if (path === undefined) return undefined
    const node = id === newNode?.id ? toNode(newNode, path) : findNode(nodes, path)
    if (!node || !name || node.name === name) return path
    let next: string | undefined
    const work = async () => {
      const to = await relocate(node, { name, follow: follow(node) })
      await tellTree(path, to)
      opening.followFolder(path, to)
      next = to
    }
    await telling(work, 'notes.rename_failed', 'Failed to rename node:')()
    return next
  }

  const move = async (sourceId: string, targetId: string | undefined, position: NoteDropPosition) => {
    const source = findNode(nodes, sourceId)
    const target = targetId === undefined ? undefined : findNode(nodes, targetId)
    if (!folder || !source || (position === 'inside' && target?.type === 'file')) return
    const into = target ? (position === 'inside' ? target.id : folderOf(target.id)) : folder
    if (`${into}/`.startsWith(`${sourceId}/`)) return // Nothing goes into itself.
    if (into === folderOf(sourceId)) {
      if (target && position !== 'inside') reorder({ source: sourceId, target: target.id, position })
      return
    }
    const work = async () => {
      opening.followFolder(sourceId, await relocate(source, { folder: into, follow: follow(source) }))
      await setExpanded(into, true)
    }
    await telling(work, 'notes.move_failed', 'Failed to move nodes:')()
  }

  /** Answers whether it is gone. */
  const remove = telling(
    async (node: NotesTreeNode) => {
      await delNode(node)
      opening.forget(node.id)
      await records.removePath(node.id, node.type === 'folder').catch(() => {}) // Nobody asks for it any more.
      toast.success(t('notes.in_trash', { name: node.name }))
    },
    'notes.delete_failed',
    'Failed to delete node:',
  )

  const autoRename = async (node: NotesTreeNode) => {
    let path = node.id
    setBusyIds((now) => new Set(now).add(node.id))
    try {
      const text = await readNote(node.externalPath)
      if (!text.trim()) return void toast.warning(t('notes.auto_rename.empty_note'))
      const title = await fetchNoteSummary({ content: text })
      if (!title) return void toast.error(t('notes.auto_rename.failed'))
      const next = await rename(node.id, title)
      if (next === undefined) return
      path = next
      toast.success(t('notes.auto_rename.success'))
    } catch (cause) {
      tellFailure(cause, 'notes.auto_rename.failed', 'Failed to auto-rename note:')
    } finally {
      setBusyIds((now) => without(now, node.id))
      setNewlyNamedIds((now) => new Set(now).add(path))
      setTimeout(() => setNewlyNamedIds((now) => without(now, path)), NEWLY_NAMED_MS)
    }
  }

  const upload = async (files: readonly UploadedFile[], into: string | undefined) => {
    if (files.length === 0) return void toast.warning(t('notes.no_file_selected'))
    const work = async () => {
      if (!into) throw new Error('No folder path selected')
      const { fileCount, failedFiles } = await uploadNotes(files, into)
      if (fileCount === 0 && failedFiles > 0) {
        toast.error(t('notes.upload_all_failed', { failed: failedFiles }))
      } else if (fileCount === 0) {
        toast.warning(t('notes.no_valid_files'))
      } else {
        await setExpanded(into, true)
        if (failedFiles === 0) toast.success(t('notes.upload_success'))
        else toast.warning(t('notes.upload_partial_failed', { uploaded: fileCount, failed: failedFiles }))
      }
    }
    await telling(work, 'notes.upload_failed', 'Failed to handle file upload:')()
  }
  return { busyIds, newlyNamedIds, rename, move, remove, autoRename, upload }
}
