import { fileUrlToPath, toFileUrl } from '@shared/data/file'
import { createContext, type ReactNode, use, useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { say, toast } from '@renderer/components/kit'
import { useSteadyActions } from '@renderer/hooks/useLatest'
import { labelled } from '@renderer/i18n/formats'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { loggerService } from '@renderer/services/LoggerService'
import { useStable } from '@renderer/shell/sources/useStable'

import { folderOf } from './noteFiles'
import { findLinkedNode, findNode, flattenTreeToFolders, type NotesTreeNode } from './noteNodes'
import type { UploadedFile } from './uploadNotes'
import { useCreation } from './useCreation'
import { useFolding } from './useFolding'
import { useNote } from './useNote'
import { useNoteActions } from './useNoteActions'
import { useNotesFolder } from './useNotesFolder'
import { useNotesTree } from './useNotesTree'
import { useOpenNote } from './useOpenNote'

const logger = loggerService.withContext('NotesPage')

/** A line of a note, to be shown. */
export interface LocatedLine {
  noteId: string
  lineNumber: number
  lineContent: string
}

/** In three parts, so that nobody is drawn again for what only others show. */
function useController() {
  const { t } = useTranslation()
  const folder = useNotesFolder()
  const tree = useNotesTree(folder)
  const { nodes, isLoading, error, treeId } = tree
  const records = useNote(folder)
  const { expandedIds, setExpanded, unfold } = useFolding(folder, records)
  const opening = useOpenNote(folder)
  const { openNote, openPath, selectedId, openFile, selectFolder } = opening
  const creation = useCreation({ treeId, opening, unfold })
  const { newNode, editingId, edit, endEdit, create, writeText, pasteText } = creation
  const { awaitText, focusAwaitedText, forgetText } = creation
  const noteActions = useNoteActions({ folder, tree, records, opening, newNode, setExpanded })
  const { busyIds, newlyNamedIds, rename, move, remove, autoRename, upload } = noteActions
  const [located, setLocated] = useState<LocatedLine>()

  const select = (node: NotesTreeNode) => {
    forgetText()
    if (node.type === 'file') {
      // It opens beside the list, which keeps the keyboard.
      say(labelled(t('notes.text'), node.name))
      return openFile(node.id)
    }
    selectFolder(node.id)
    void setExpanded(node.id, !expandedIds.has(node.id))
  }
  /** New notes come into the selected folder, or beside the selected note. */
  const targetFolder = () => {
    const node = selectedId === undefined ? undefined : findNode(nodes, selectedId)
    return node ? (node.type === 'folder' ? node.id : folderOf(node.id)) : folder
  }

  const locate = useEffectEvent((line: LocatedLine) => {
    if (findNode(nodes, line.noteId)?.type !== 'file') {
      logger.warn('Target note not found or not a file', { noteId: line.noteId })
      return
    }
    openFile(line.noteId)
    setLocated({ ...line })
  })
  useEffect(() => EventEmitter.on<LocatedLine>(EVENT_NAMES.LOCATE_NOTE_LINE, (line) => locate(line)), [])

  const page = useStable({ folder, nodes, isLoading, error, openNote, openPath, located })
  const list = useStable({ expandedIds, selectedId, editingId, newNode, busyIds, newlyNamedIds })
  const actions = useSteadyActions({
    select,
    /** A link of a note to another one, as it stands in the text. */
    openLinkedNote(from: string, href: string) {
      const target = URL.parse(href, toFileUrl(from))
      const path = target?.protocol === 'file:' ? fileUrlToPath(target).replaceAll('\\', '/') : undefined
      const node = path && findLinkedNode(nodes, path)
      if (node) select(node)
      else toast.warning(t('notes.link_not_found'))
    },
    /** Shows a folder in the tree, with what it holds. */
    revealFolder(path: string) {
      selectFolder(path)
      unfold(path)
    },
    create: (type: NotesTreeNode['type']) => create(type, targetFolder()),
    upload: (files: readonly UploadedFile[]) => upload(files, targetFolder()),
    edit,
    endEdit,
    writeText,
    pasteText,
    awaitText,
    focusAwaitedText,
    rename,
    move,
    /** Where it could go: without an id it is the notes folder itself. */
    getMoveTargets({ id }: NotesTreeNode): { id?: string; name: string }[] {
      const parent = folderOf(id)
      const folders = flattenTreeToFolders(nodes).filter(
        (other) => other.id !== parent && !`${other.id}/`.startsWith(`${id}/`),
      )
      return [
        ...(parent === folder ? [] : [{ name: t('title.notes') }]),
        ...folders.map((other) => ({ id: other.id, name: other.treePath.slice(1).replaceAll('/', ' / ') })),
      ]
    },
    remove,
    autoRename,
  })
  return { page, list, actions }
}

type Controller = ReturnType<typeof useController>

const PageContext = createContext<Controller['page'] | undefined>(undefined)
const ListContext = createContext<Controller['list'] | undefined>(undefined)
const ActionsContext = createContext<Controller['actions'] | undefined>(undefined)

export function NotesPageProvider({ children }: { children: ReactNode }) {
  const { page, list, actions } = useController()
  return (
    <ActionsContext value={actions}>
      <PageContext value={page}>
        <ListContext value={list}>{children}</ListContext>
      </PageContext>
    </ActionsContext>
  )
}

function useGiven<Value>(context: React.Context<Value | undefined>): Value {
  const value = use(context)
  if (!value) throw new Error('Notes need a NotesPageProvider')
  return value
}

/** The notes, and which one is open. */
export const useNotesPage = () => useGiven(PageContext)
/** What the tree shows of them. */
export const useNotesList = () => useGiven(ListContext)
/** What can be done with them; the same functions for good. */
export const useNotesActions = () => useGiven(ActionsContext)
