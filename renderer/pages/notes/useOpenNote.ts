import { createFilePathHandle } from '@shared/data/file'
import { useState } from 'react'

import { type FileEditSession, getFileEditSession } from '@renderer/hooks/fileEdit'

import { folderOf } from './noteFiles'
import { normalizePathValue } from './noteNodes'

export const EDIT_OPTIONS = { acceptsMixedLineEnds: true }

/** Where the file of a session is now. */
export function pathOf(session: FileEditSession): string {
  const { handle } = session.getState()
  return handle.kind === 'path' ? handle.path : ''
}

/** Which note is open, and what is selected in the tree. */
export function useOpenNote(root: string | undefined) {
  /** It stays the same when its file is renamed. */
  const [session, setSession] = useState<FileEditSession>()
  /** Without a folder that was chosen since, the open note is the selected one. */
  const [selectedFolder, setSelectedFolder] = useState<string>()
  const path = session && normalizePathValue(pathOf(session))
  // Of another notes folder than the one that is shown now, none is open.
  // A new one may have been asked for before the folder was known.
  const isShown = path !== undefined && (path.startsWith(`${root}/`) || !folderOf(path))
  const open = (next: FileEditSession) => {
    setSelectedFolder(undefined)
    setSession(next)
  }
  return {
    openNote: isShown ? session : undefined,
    openPath: isShown ? path : undefined,
    selectedId: selectedFolder ?? path,
    open,
    openFile: (file: string) => open(getFileEditSession(createFilePathHandle(file), EDIT_OPTIONS)),
    selectFolder: setSelectedFolder,
    /** A new note that could not be made gives way to the one before, unless another is open by then. */
    giveUp: (failed: FileEditSession) => setSession((now) => (now === failed ? session : now)),
    followFolder: (from: string, to: string) => setSelectedFolder((now) => (now === from ? to : now)),
    /** It was deleted, with all that lay in it. */
    forget: (gone: string) => {
      const isGone = (place: string) => place === gone || place.startsWith(`${gone}/`)
      setSession((now) => (now && isGone(pathOf(now)) ? undefined : now))
      setSelectedFolder((now) => (now && isGone(now) ? undefined : now))
    },
  }
}
