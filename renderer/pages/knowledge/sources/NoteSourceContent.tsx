import { foldText } from '@shared/utils/foldText'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Checkbox, EmptyState, SearchInput } from '@renderer/components/kit'
import { useDirectoryTree } from '@renderer/hooks/directoryTree'
import { useAppInfo } from '@renderer/hooks/useAppInfo'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessage } from '@renderer/services/errors'

export interface NoteFile {
  path: string
  /** Without ".md". */
  name: string
  /** Below the notes folder: notes in different ones may have the same name. */
  folder: string
}

interface NoteSourceContentProps {
  selected: readonly NoteFile[]
  onSelectionChange: (notes: NoteFile[]) => void
}

/** The notes of the notes folder, to choose some. */
export function NoteSourceContent({ selected, onSelectionChange }: NoteSourceContentProps) {
  const { t } = useTranslation()
  const { notes, isLoading, error, refetch, treeError } = useNoteFiles()
  const [search, setSearch] = useState('')
  const shown = notes.filter(({ name }) => foldText(name).includes(foldText(search.trim())))
  const isSelected = (note: NoteFile) => selected.some(({ path }) => path === note.path)
  const toggle = (note: NoteFile) =>
    onSelectionChange(
      isSelected(note) ? selected.filter(({ path }) => path !== note.path) : [...selected, note],
    )
  if (error) return <ReadFailure error={error} onRetry={refetch} />
  if (!isLoading && notes.length === 0) {
    const title = treeError ? formatErrorMessage(treeError) : t('knowledge.data_source.add_dialog.note.empty')
    return <EmptyState compact title={title} />
  }
  return (
    <div className="flex min-h-0 flex-col gap-2">
      <SearchInput autoFocus value={search} placeholder={t('common.search')} onValueChange={setSearch} />
      <ul className="h-64 overflow-y-auto text-sm">
        {shown.map((note) => (
          <li key={note.path}>
            <label className="flex h-8 items-center gap-2 rounded-md px-2 hover:bg-accent">
              <Checkbox checked={isSelected(note)} onCheckedChange={() => toggle(note)} />
              <span dir="auto" title={note.path} className="truncate">
                {note.name}
              </span>
              <span dir="auto" className="ml-auto max-w-1/2 truncate text-xs text-muted-foreground">
                {note.folder}
              </span>
            </label>
          </li>
        ))}
      </ul>
    </div>
  )
}

function useNoteFiles() {
  const [chosenFolder] = usePreference('feature.notes.path')
  const { data: info, error, refetch } = useAppInfo()
  const folder = chosenFolder || info?.notesPath
  const {
    root,
    version,
    isLoading,
    error: treeError,
  } = useDirectoryTree(folder, {
    extensions: ['.md'],
    respectGitignore: false,
    withoutPackages: true,
    watchMissingRoot: true,
  })
  const notes = useMemo(() => {
    const found: NoteFile[] = []
    root?.walk((node) => {
      if (node.isTreeDir()) return
      const { path, basename, dirname } = node
      const folder = dirname.slice(root.path.length + 1).replaceAll('/', ' / ')
      found.push({ path, name: basename.replace(/\.md$/i, ''), folder })
    })
    return found
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- The tree changes in place; `version` tells when.
  }, [root, version])
  return { notes, isLoading: isLoading || !folder, error: folder ? undefined : error, refetch, treeError }
}
