import { FilePlusIcon, FolderPlusIcon, EllipsisIcon } from 'lucide-react'
import { useDeferredValue, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandPopupMenu, type CommandMenuExtraItem } from '@renderer/command'
import { Button, cn, IconButton, onFirstClick, SearchInput, walkByArrows } from '@renderer/components/kit'
import { telling } from '@renderer/services/tellFailure'
import { PageList } from '@renderer/shell/page/PageList'

import { chooseFiles, chooseFolder, readDroppedFiles } from '../uploadNotes'
import { useNotesActions, useNotesList } from '../useNotesPage'
import { useNotesSettings } from '../useNotesSettings'
import { NotesTree } from './NotesTree'
import { SearchResults } from './SearchResults'

const SORT_TYPES = [
  'sort_a2z',
  'sort_z2a',
  'sort_updated_desc',
  'sort_updated_asc',
  'sort_created_desc',
  'sort_created_asc',
] as const

/** The notes that a search has found, and the places in them. */
const FOUND = '[role=listitem] button'

/** All notes and folders, with the search through their texts. */
export function NotesSidebar({ isHidden }: { isHidden: boolean }) {
  const { t } = useTranslation()
  const { newNode } = useNotesList()
  const { create, upload } = useNotesActions()
  const [keyword, setKeyword] = useState('')
  const [useRegex, setUseRegex] = useState(false)
  const [isDragOver, setIsDragOver] = useState(false)
  const found = useRef<HTMLDivElement>(null)
  const searched = useDeferredValue(keyword.trim())
  const isFileDrag = (event: React.DragEvent) => event.dataTransfer.types.includes('Files')
  return (
    <PageList
      title={t('title.notes')}
      hidden={isHidden}
      data-ui="notes.navigation"
      onDragOver={(event) => {
        if (!isFileDrag(event)) return
        event.preventDefault()
        setIsDragOver(true)
      }}
      onDragLeave={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsDragOver(false)
      }}
      onDrop={(event) => {
        setIsDragOver(false)
        if (!isFileDrag(event)) return
        event.preventDefault()
        void readDroppedFiles(event.dataTransfer).then((files) => upload(files))
      }}
      actions={
        <>
          <IconButton label={t('notes.new_folder')} onClick={onFirstClick(() => create('folder'))}>
            <FolderPlusIcon aria-hidden />
          </IconButton>
          <IconButton label={t('notes.new_note')} onClick={onFirstClick(() => create('file'))}>
            <FilePlusIcon aria-hidden />
          </IconButton>
          <ListMenu />
        </>
      }
    >
      <div className="flex items-center gap-1 px-2.5 pb-2">
        <SearchInput
          size="sm"
          isPlain
          value={keyword}
          placeholder={t('notes.search')}
          className="min-w-0 flex-1"
          onValueChange={setKeyword}
          // Down leads to what it has found, and Enter opens the first of it.
          onKeyDown={(event) => {
            const first = found.current?.querySelector<HTMLElement>(FOUND)
            if (!first || event.nativeEvent.isComposing) return
            if (event.key === 'Enter') first.click()
            else if (event.key === 'ArrowDown') first.focus()
            else return
            event.preventDefault()
          }}
        />
        {keyword && (
          <IconButton
            label={t('notes.search_pattern')}
            aria-pressed={useRegex}
            className={cn('font-mono text-xs', useRegex && 'bg-selected')}
            onClick={() => setUseRegex(!useRegex)}
          >
            .*
          </IconButton>
        )}
      </div>
      {searched && !newNode ? (
        <div
          ref={found}
          className="flex min-h-0 flex-1 flex-col"
          onKeyDown={(event) => walkByArrows(event, FOUND)}
        >
          <SearchResults keyword={searched} useRegex={useRegex} />
        </div>
      ) : (
        <NotesTree />
      )}
      {isDragOver && (
        <div
          aria-hidden
          className="pointer-events-none absolute inset-1.5 rounded-lg border-2 border-dashed border-primary bg-primary/5"
        />
      )}
    </PageList>
  )
}

/** What is needed less often: notes from elsewhere, and the order. */
function ListMenu() {
  const { t } = useTranslation()
  const { upload } = useNotesActions()
  const { sortType, updateSortType } = useNotesSettings()
  const addFiles = telling(async () => {
    const files = await chooseFiles()
    if (files.length > 0) await upload(files)
  }, 'notes.upload_failed')
  const addFolder = telling(async () => {
    const files = await chooseFolder()
    if (files) await upload(files)
  }, 'notes.upload_failed')
  const getItems = (): CommandMenuExtraItem[] => [
    {
      type: 'item',
      id: 'notes.upload.files',
      label: t('notes.upload_files'),
      onSelect: () => void addFiles(),
    },
    {
      type: 'item',
      id: 'notes.upload.folder',
      label: t('notes.upload_folder'),
      onSelect: () => void addFolder(),
    },
    { type: 'separator' },
    ...SORT_TYPES.map((type): CommandMenuExtraItem => ({
      type: 'item',
      id: `notes.${type}`,
      label: t(`notes.${type}`),
      checked: type === sortType,
      onSelect: () => updateSortType(type),
    })),
  ]
  return (
    <CommandPopupMenu location="webcontents.context" getExtraItems={getItems} align="end">
      <Button variant="ghost" size="icon-sm" aria-label={t('common.more')}>
        <EllipsisIcon aria-hidden />
      </Button>
    </CommandPopupMenu>
  )
}
