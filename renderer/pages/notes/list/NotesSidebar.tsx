import { FilePlusIcon, FolderPlusIcon, EllipsisIcon } from 'lucide-react'
import { useDeferredValue, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandPopupMenu, type CommandMenuExtraItem } from '@renderer/command'
import { Button, cn, NormalTooltip, PageHeader, SearchInput, useResizeDrag } from '@renderer/components/kit'

import { readDroppedFiles, toUploads } from '../uploadNotes'
import { useNotesPage } from '../useNotesPage'
import { useNotesSettings } from '../useNotesSettings'
import { NotesTree } from './NotesTree'
import { SearchResults } from './SearchResults'

const DEFAULT_WIDTH = 240
const MIN_WIDTH = 180
const MAX_WIDTH = 420

const SORT_TYPES = [
  'sort_a2z',
  'sort_z2a',
  'sort_updated_desc',
  'sort_updated_asc',
  'sort_created_desc',
  'sort_created_asc',
] as const

/** All notes and folders, with the search through their texts. */
export function NotesSidebar({ isHidden }: { isHidden: boolean }) {
  const { t } = useTranslation()
  const { create, upload } = useNotesPage()
  const [width, setWidth] = useState(DEFAULT_WIDTH)
  const [keyword, setKeyword] = useState('')
  const [useRegex, setUseRegex] = useState(false)
  const [isDragOver, setIsDragOver] = useState(false)
  const column = useRef<HTMLElement>(null)
  const searched = useDeferredValue(keyword.trim())
  const { startResizing } = useResizeDrag({
    onMove: ({ clientX }) => {
      const wished = clientX - (column.current?.getBoundingClientRect().left ?? 0)
      setWidth(Math.min(Math.max(wished, MIN_WIDTH), MAX_WIDTH))
    },
  })
  const isFileDrag = (event: React.DragEvent) => event.dataTransfer.types.includes('Files')
  return (
    <nav
      ref={column}
      hidden={isHidden}
      data-ui="notes.navigation"
      aria-label={t('title.notes')}
      className={cn('relative shrink-0 flex-col', !isHidden && 'flex')}
      style={{ width: `min(${width}px, 32vw)` }}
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
    >
      <PageHeader
        title={t('title.notes')}
        className="h-(--navbar-height) gap-0 pr-2.5 pl-4.5"
        action={
          <>
            <HeaderButton label={t('notes.new_folder')} onClick={() => void create('folder')}>
              <FolderPlusIcon aria-hidden />
            </HeaderButton>
            <HeaderButton label={t('notes.new_note')} onClick={() => void create('file')}>
              <FilePlusIcon aria-hidden />
            </HeaderButton>
            <ListMenu />
          </>
        }
      />
      <div className="flex items-center gap-1 px-2.5 pb-2">
        <SearchInput
          size="sm"
          isPlain
          value={keyword}
          aria-label={t('notes.search')}
          placeholder={t('notes.search')}
          clearLabel={t('common.clear')}
          className="min-w-0 flex-1"
          onChange={({ target }) => setKeyword(target.value)}
          onClear={() => setKeyword('')}
          onKeyDown={(event) => event.key === 'Escape' && setKeyword('')}
        />
        {keyword && (
          <NormalTooltip content={t('notes.search_pattern')}>
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label={t('notes.search_pattern')}
              aria-pressed={useRegex}
              className={cn('font-mono text-xs', useRegex && 'bg-selected')}
              onClick={() => setUseRegex(!useRegex)}
            >
              .*
            </Button>
          </NormalTooltip>
        )}
      </div>
      {searched ? <SearchResults keyword={searched} useRegex={useRegex} /> : <NotesTree />}
      {isDragOver && (
        <div
          aria-hidden
          className="pointer-events-none absolute inset-1.5 rounded-lg border-2 border-dashed border-primary bg-primary/5"
        />
      )}
      <div
        className="group/handle absolute inset-y-0 -right-1.5 z-10 flex w-3 cursor-col-resize justify-center"
        onMouseDown={startResizing}
      >
        <span className="w-px group-hover/handle:bg-border" />
      </div>
    </nav>
  )
}

/** What is needed less often: notes from elsewhere, and the order. */
function ListMenu() {
  const { t } = useTranslation()
  const { upload } = useNotesPage()
  const { sortType, updateSortType } = useNotesSettings()
  const getItems = (): CommandMenuExtraItem[] => [
    {
      type: 'item',
      id: 'notes.upload.files',
      label: t('notes.upload_files'),
      onSelect: () => pick({ accept: '.md,.markdown' }),
    },
    {
      type: 'item',
      id: 'notes.upload.folder',
      label: t('notes.upload_folder'),
      onSelect: () => pick({ webkitdirectory: true }),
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
  const pick = (wishes: { accept?: string; webkitdirectory?: boolean }) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', multiple: true, ...wishes })
    input.addEventListener('change', () => void upload(toUploads(input.files ?? [])))
    input.click()
  }
  return (
    <CommandPopupMenu location="webcontents.context" getExtraItems={getItems} align="end">
      <Button variant="ghost" size="icon-sm" aria-label={t('common.more')}>
        <EllipsisIcon aria-hidden />
      </Button>
    </CommandPopupMenu>
  )
}

interface HeaderButtonProps {
  label: string
  onClick: () => void
  children: React.ReactNode
}

const HeaderButton = ({ label, onClick, children }: HeaderButtonProps) => (
  <NormalTooltip content={label} delayDuration={500}>
    <Button variant="ghost" size="icon-sm" aria-label={label} onClick={onClick}>
      {children}
    </Button>
  </NormalTooltip>
)
