import { createFilePathHandle, fileUrlToPath, toFileUrl } from '@shared/data/file'
import {
  createContext,
  type ReactNode,
  use,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { editNewFile, type FileEditSession, getFileEditSession } from '@renderer/hooks/fileEdit'
import { getNotesFolder } from '@renderer/hooks/notes/notesFolder'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { fetchNoteSummary } from '@renderer/services/generate/generate'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure, telling } from '@renderer/services/tellFailure'

import { addDir, addNote, delNode, folderOf, readNote, relocate } from './noteFiles'
import { findNode, type NewNode, normalizePathValue, type NotesTreeNode, toNode } from './noteNodes'
import { storeLast } from './storeLast'
import { type UploadedFile, uploadNotes } from './uploadNotes'
import { useNote } from './useNote'
import { useNotesFolder } from './useNotesFolder'
import { useNotesTree } from './useNotesTree'
import { useShowWorkspace } from './useShowWorkspace'

const logger = loggerService.withContext('NotesPage')

export type NoteDropPosition = 'before' | 'inside' | 'after'

/** A line of a note, to be shown. */
export interface LocatedLine {
  noteId: string
  lineNumber: number
  lineContent: string
}

const NEWLY_NAMED_MS = 700
const OPTIONS = { acceptsMixedLineEnds: true }

let lastNew = 0

const without = (ids: ReadonlySet<string>, id: string) => new Set([...ids].filter((other) => other !== id))

/** What all parts of the page share: the notes, which one is open, and what can be done with them. */
function useController() {
  const { t } = useTranslation()
  const folder = useNotesFolder()
  const { showWorkspace } = useShowWorkspace()
  const { nodes, isLoading, error, treeId, reorder } = useNotesTree(folder)
  const { noteByPath, patchNode, removePath, rewritePath } = useNote(folder)
  /** The open note. The session stays the same when its file is renamed. */
  const [openNote, setOpenNote] = useState<FileEditSession>()
  /** Without a folder that was chosen since, the open note is the selected one. */
  const [selectedFolder, setSelectedFolder] = useState<string>()
  const openPlace = openNote && normalizePathValue(pathOf(openNote))
  const selectedId = selectedFolder ?? openPlace
  const [editingId, setEditingId] = useState<string>()
  /** It is named while the disk still makes it. */
  const [newNode, setNewNode] = useState<NewNode & { made: Promise<string | undefined> }>()
  const [busyIds, setBusyIds] = useState<ReadonlySet<string>>(new Set())
  /** Notes that a model has just named. */
  const [newlyNamedIds, setNewlyNamedIds] = useState<ReadonlySet<string>>(new Set())
  const [located, setLocated] = useState<LocatedLine>()

  /** What was just folded, until it is stored. */
  const [folding, setFolding] = useState<ReadonlyMap<string, boolean>>(new Map())
  const expandedIds = useMemo(() => {
    const stored = Array.from(noteByPath.values(), ({ path, isExpanded }) => [path, isExpanded] as const)
    return new Set([...new Map([...stored, ...folding])].flatMap(([path, isOpen]) => (isOpen ? path : [])))
  }, [noteByPath, folding])
  const setFolderExpandedByPath = async (path: string, isExpanded: boolean) => {
    if (path === folder || expandedIds.has(path) === isExpanded) return
    setFolding((now) => new Map(now).set(path, isExpanded))
    try {
      await patchNode({ externalPath: path }, { isExpanded })
    } catch {
      return // It is in the log, and folds all the same.
    }
    setFolding((now) => {
      if (now.get(path) !== isExpanded) return now
      const next = new Map(now)
      next.delete(path)
      return next
    })
  }

  /** A folder, with those above it. */
  const unfold = (path: string) => {
    for (let above = path; folder && above.startsWith(`${folder}/`); above = folderOf(above)) {
      void setFolderExpandedByPath(above, true)
    }
  }

  const openPath = (path: string) => {
    setSelectedFolder(undefined)
    setOpenNote(getFileEditSession(createFilePathHandle(path), OPTIONS))
  }
  /** A link of a note to another one, as it stands in the text. */
  const openLinkedNote = (from: string, href: string) => {
    const target = URL.parse(href, toFileUrl(from))
    const path = target?.protocol === 'file:' ? fileUrlToPath(target).replaceAll('\\', '/') : undefined
    const node = path && (findNode(nodes, path) ?? findNode(nodes, `${path}.md`))
    if (node) select(node)
    else toast.warning(t('notes.link_not_found'))
  }
  const select = (node: NotesTreeNode) => {
    isTextAwaited.current = false
    if (node.type === 'file') return openPath(node.id)
    setSelectedFolder(node.id)
    void setFolderExpandedByPath(node.id, !expandedIds.has(node.id))
  }

  /** New notes come into the selected folder, or beside the selected note. */
  const targetFolder = () => {
    const node = selectedId === undefined ? undefined : findNode(nodes, selectedId)
    return node ? (node.type === 'folder' ? node.id : folderOf(node.id)) : folder
  }
  const edit = (id: string | undefined) => {
    setEditingId(id)
    setNewNode(undefined)
  }
  /** Another one may be edited by then. */
  const endEdit = (id: string) => {
    setEditingId((now) => (now === id ? undefined : now))
    setNewNode((now) => (now?.id === id ? undefined : now))
  }
  /** A new note that was named before its editor was there. */
  const isTextAwaited = useRef(false)
  const focusText = () => {
    const text = document.querySelector<HTMLElement>('#notes-page [contenteditable=true]')
    text?.focus()
    isTextAwaited.current = !text
  }
  const writeText = (id: string) => {
    if (id === newNode?.id || id === selectedId) focusText()
  }
  /** It can be named and written at once, while the disk still makes it. */
  const create = (type: NotesTreeNode['type']) => {
    const into = targetFolder()
    const name = t(type === 'file' ? 'notes.untitled_note' : 'notes.untitled_folder')
    const make = async () =>
      // Who is quick may ask before the page knows its folder.
      (type === 'file' ? addNote : addDir)(into ?? (await getNotesFolder()), name)
    const making = make()
    const session = type === 'file' ? editNewFile(`${into ?? ''}/${name}.md`, making, OPTIONS) : undefined
    const id = `new ${(lastNew += 1)}`
    const follow = async () => {
      let path: string | undefined
      await telling(
        async () => {
          path = await making
          // It must be there when its name is.
          if (treeId)
            void ipcApi.request('file.tree.look', { treeId, folder: folderOf(path) }).catch(() => {}) // It looks anyway.
          if (!session) setSelectedFolder(path)
        },
        'notes.create_failed',
        'Failed to create:',
      )()
      if (path !== undefined) {
        setNewNode((now) => (now?.id === id ? { ...now, path } : now))
        return path
      }
      endEdit(id)
      if (session) {
        await storeLast(session) // Something may have been written already.
        setOpenNote((now) => (now === session ? openNote : now))
      }
      return undefined
    }
    const made = follow()
    if (session) {
      setSelectedFolder(undefined)
      setOpenNote(session)
    }
    // Without the list there is no field for its name.
    isTextAwaited.current = !showWorkspace
    if (!showWorkspace) return
    setNewNode({ id, type, name, folder: into, made })
    setEditingId(id)
    if (into) unfold(into)
  }

  /** Shows a folder in the tree, with what it holds. */
  const revealFolder = (path: string) => {
    setSelectedFolder(path)
    unfold(path)
  }

  const follow = (node: NotesTreeNode) => (from: string, to: string) =>
    rewritePath(from, to, node.type === 'folder')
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
    await telling(
      async () => {
        const to = await relocate(node, { name, follow: follow(node) })
        await tellTree(path, to)
        setSelectedFolder((now) => (now === path ? to : now))
        next = to
      },
      'notes.rename_failed',
      'Failed to rename node:',
    )()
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
    await telling(
      async () => {
        const next = await relocate(source, { folder: into, follow: follow(source) })
        setSelectedFolder((now) => (now === sourceId ? next : now))
        await setFolderExpandedByPath(into, true)
      },
      'notes.move_failed',
      'Failed to move nodes:',
    )()
  }
  const remove = (node: NotesTreeNode) =>
    telling(
      async () => {
        await delNode(node)
        const isGone = (path: string) => path === node.id || path.startsWith(`${node.id}/`)
        setOpenNote((now) => (now && isGone(pathOf(now)) ? undefined : now))
        setSelectedFolder((now) => (now && isGone(now) ? undefined : now))
        await removePath(node.id, node.type === 'folder').catch(() => {}) // Nobody asks for it any more.
        toast.success(t('notes.in_trash', { name: node.name }))
      },
      'notes.delete_failed',
      'Failed to delete node:',
    )()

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

  const upload = async (files: readonly UploadedFile[], into = targetFolder()) => {
    if (files.length === 0) return void toast.warning(t('notes.no_file_selected'))
    await telling(
      async () => {
        if (!into) throw new Error('No folder path selected')
        const { fileCount, failedFiles } = await uploadNotes(files, into)
        if (fileCount === 0 && failedFiles > 0) {
          toast.error(t('notes.upload_all_failed', { failed: failedFiles }))
        } else if (fileCount === 0) {
          toast.warning(t('notes.no_valid_files'))
        } else {
          await setFolderExpandedByPath(into, true)
          if (failedFiles === 0) toast.success(t('notes.upload_success'))
          else toast.warning(t('notes.upload_partial_failed', { uploaded: fileCount, failed: failedFiles }))
        }
      },
      'notes.upload_failed',
      'Failed to handle file upload:',
    )()
  }

  const locate = useEffectEvent((line: LocatedLine) => {
    if (findNode(nodes, line.noteId)?.type !== 'file') {
      logger.warn('Target note not found or not a file', { noteId: line.noteId })
      return
    }
    openPath(line.noteId)
    setLocated({ ...line })
  })
  useEffect(() => EventEmitter.on<LocatedLine>(EVENT_NAMES.LOCATE_NOTE_LINE, (line) => locate(line)), [])

  return {
    folder,
    nodes,
    isLoading,
    error,
    // Of another notes folder than the one that is shown now, none is open.
    // A new one may have been asked for before the folder was known.
    openNote:
      openPlace && (openPlace.startsWith(`${folder}/`) || !folderOf(openPlace)) ? openNote : undefined,
    selectedId,
    editingId,
    newNode,
    edit,
    endEdit,
    busyIds,
    newlyNamedIds,
    expandedIds,
    located,
    select,
    openLinkedNote,
    revealFolder,
    create,
    writeText,
    focusAwaitedText: () => isTextAwaited.current && focusText(),
    rename,
    move,
    remove,
    autoRename,
    upload,
  }
}

/** Where the file of a session is now. */
export function pathOf(session: FileEditSession): string {
  const { handle } = session.getState()
  return handle.kind === 'path' ? handle.path : ''
}

type Controller = ReturnType<typeof useController>

const PageContext = createContext<Controller | undefined>(undefined)

export const NotesPageProvider = ({ children }: { children: ReactNode }) => (
  <PageContext value={useController()}>{children}</PageContext>
)

export function useNotesPage(): Controller {
  const controller = use(PageContext)
  if (!controller) throw new Error('useNotesPage needs a NotesPageProvider')
  return controller
}
