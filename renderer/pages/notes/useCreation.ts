import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { editNewFile, storeLast } from '@renderer/hooks/fileEdit'
import { getNotesFolder } from '@renderer/hooks/notes/notesFolder'
import { ipcApi } from '@renderer/services/ipcApi'
import { telling } from '@renderer/services/tellFailure'

import { addDir, addNote, folderOf } from './noteFiles'
import type { NewNode, NotesTreeNode } from './noteNodes'
import { EDIT_OPTIONS, type useOpenNote } from './useOpenNote'
import { useShowWorkspace } from './useShowWorkspace'

let lastNew = 0

interface Surroundings {
  treeId: string | undefined
  opening: ReturnType<typeof useOpenNote>
  unfold: (path: string) => void
}

/** New notes and folders, and the names that are being written in the tree. */
export function useCreation({ treeId, opening, unfold }: Surroundings) {
  const { t } = useTranslation()
  const { showWorkspace } = useShowWorkspace()
  const [editingId, setEditingId] = useState<string>()
  /** It is named while the disk still makes it. */
  const [newNode, setNewNode] = useState<NewNode & { made: Promise<string | undefined> }>()
  /** The keyboard goes on in a text whose editor isn't there yet. */
  const isTextAwaited = useRef(false)

  const edit = (id: string | undefined) => {
    setEditingId(id)
    setNewNode(undefined)
  }
  /** Another one may be edited by then. */
  const endEdit = (id: string) => {
    setEditingId((now) => (now === id ? undefined : now))
    setNewNode((now) => (now?.id === id ? undefined : now))
  }
  const focusText = () => {
    const text = document.querySelector<HTMLElement>('#notes-page [contenteditable=true]')
    text?.focus()
    isTextAwaited.current = !text
    return text
  }

  /** It can be named and written at once, while the disk still makes it. */
  const create = (type: NotesTreeNode['type'], into: string | undefined) => {
    const name = t(type === 'file' ? 'notes.untitled_note' : 'notes.untitled_folder')
    const make = async () =>
      // Who is quick may ask before the page knows its folder.
      (type === 'file' ? addNote : addDir)(into ?? (await getNotesFolder()), name)
    const making = make()
    const session =
      type === 'file' ? editNewFile(`${into ?? ''}/${name}.md`, making, EDIT_OPTIONS) : undefined
    const id = `new ${(lastNew += 1)}`
    const follow = async () => {
      let path: string | undefined
      const take = async () => {
        path = await making
        // It must be there when its name is.
        if (treeId) void ipcApi.request('file.tree.look', { treeId, folder: folderOf(path) }).catch(() => {}) // It looks anyway.
        if (!session) opening.selectFolder(path)
      }
      await telling(take, 'notes.create_failed', 'Failed to create:')()
      if (path !== undefined) {
        setNewNode((now) => (now?.id === id ? { ...now, path } : now))
        return path
      }
      endEdit(id)
      if (session) {
        await storeLast(session) // Something may have been written already.
        opening.giveUp(session)
      }
      return undefined
    }
    const made = follow()
    if (session) opening.open(session)
    // Without the list there is no field for its name.
    isTextAwaited.current = !showWorkspace
    if (!showWorkspace) return
    setNewNode({ id, type, name, folder: into, made })
    setEditingId(id)
    if (into) unfold(into)
  }

  return {
    editingId,
    newNode,
    edit,
    endEdit,
    create,
    /** Answers whether the keyboard goes on there: only the open note has its text in sight. */
    writeText(id: string): boolean {
      const isOpen = id === newNode?.id || id === opening.selectedId
      if (isOpen) focusText()
      return isOpen
    },
    /** Who makes a note for a text that was copied pastes it at once, while the name is still being written. */
    pasteText(id: string, clipboardData: DataTransfer): boolean {
      if (id !== newNode?.id || newNode.type !== 'file' || isName(clipboardData)) return false
      const text = focusText()
      text?.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
      return text !== null
    },
    awaitText: () => (isTextAwaited.current = true),
    focusAwaitedText: () => isTextAwaited.current && focusText(),
    /** The person has gone on to something else. */
    forgetText: () => (isTextAwaited.current = false),
  }
}

/** Pictures and texts of several lines are none. */
function isName(data: DataTransfer): boolean {
  const text = data.getData('text/plain').trim()
  return text ? !/[\r\n]/.test(text) : data.files.length === 0
}
