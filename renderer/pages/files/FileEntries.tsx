import { FileWarningIcon } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, MoreMenu } from '@renderer/command'
import { FileIcon } from '@renderer/components/file-icon'
import {
  Checkbox,
  cn,
  DynamicVirtualList,
  isDeleteKey,
  type VirtualListHandle,
} from '@renderer/components/kit'
import { formatFileSize, formatMoment, labelled } from '@renderer/i18n/formats'

import { type FileItem, getFormatLabel } from './fileItems'
import { DETAIL_CLASS_NAME, ROW_CLASS_NAME, TYPE_CLASS_NAME } from './FileListHeader'
import { getFileMenu } from './fileMenu'
import { InlineRename } from './InlineRename'
import type { FileActions } from './useFileActions'
import type { useFileSelection } from './useFileSelection'
import { useGridColumnCount } from './useGridColumnCount'

export type FileLayout = 'list' | 'grid'

interface FileEntriesProps {
  files: readonly FileItem[]
  layout: FileLayout
  selection: ReturnType<typeof useFileSelection>
  actions: FileActions
  /** The file that is shown beside the list. */
  openId: string | undefined
  onOpen: (file: FileItem) => void
  hasNext: boolean
  onLoadNext: () => void
}

const ROW_HEIGHT = 36
const CARD_HEIGHT = 172

/** The files of a view, in rows or as cards. */
export function FileEntries({
  files,
  layout,
  selection,
  actions,
  openId,
  onOpen,
  hasNext,
  onLoadNext,
}: FileEntriesProps) {
  const { t } = useTranslation()
  const list = useRef<VirtualListHandle>(null)
  const scroller = useRef<HTMLDivElement>(null)
  const columnCount = useGridColumnCount(scroller)
  const perRow = layout === 'grid' ? columnCount : 1
  const rows = Array.from({ length: Math.ceil(files.length / perRow) }, (_, row) =>
    files.slice(row * perRow, (row + 1) * perRow),
  )
  const [renamingId, setRenamingId] = useState<string>()
  const [reachedId, setReachedId] = useState<string>()
  const tabStopId = files.some(({ id }) => id === reachedId) ? reachedId : files[0]?.id

  const focus = (id: string) => scroller.current?.querySelector<HTMLElement>(`[data-file="${id}"]`)?.focus()
  const goTo = (index: number) => {
    const file = files[Math.max(0, Math.min(index, files.length - 1))]
    if (!file) return
    list.current?.scrollToIndex(Math.floor(files.indexOf(file) / perRow))
    // The row may be drawn only now.
    requestAnimationFrame(() => requestAnimationFrame(() => focus(file.id)))
  }

  const pressKey = (event: KeyboardEvent, file: FileItem) => {
    if (shouldIgnoreFileShortcut(event)) return
    const index = files.indexOf(file)
    const hasCommand = event.ctrlKey || event.metaKey
    const moves: Record<string, number> = {
      ArrowDown: index + perRow,
      ArrowUp: index - perRow,
      Home: 0,
      End: files.length - 1,
      ...(layout === 'grid' && { ArrowRight: index + 1, ArrowLeft: index - 1 }),
    }
    const target = moves[event.key]
    if (target !== undefined && !hasCommand) goTo(target)
    else if (event.key === 'Enter') onOpen(file)
    else if (event.key === ' ') selection.toggle(file.id)
    else if (event.key === 'F2' && !file.trashed && !file.isMissing) setRenamingId(file.id)
    else if (isDeleteKey(event)) void actions.remove(selection.has(file.id) ? selection.selected : [file])
    else return
    event.preventDefault()
  }

  const press = (event: MouseEvent, file: FileItem) => {
    if (event.shiftKey) selection.extendTo(file.id)
    else if (event.ctrlKey || event.metaKey) selection.toggle(file.id)
    else onOpen(file)
  }

  const draw = (file: FileItem) => {
    const isSelected = selection.has(file.id)
    const getMenu = () =>
      getFileMenu(t, file, {
        onOpen: () => onOpen(file),
        onRestore: () => void actions.restore([file]),
        onDelete: () => void actions.remove([file]),
        onRename: () => setRenamingId(file.id),
        onShowInFolder: () => void actions.showInFolder(file),
      })
    const stopRenaming = () => setRenamingId(undefined)
    const parts: EntryParts = {
      file,
      isSelected,
      checkbox: (
        <span
          data-file-selection-checkbox
          className="flex justify-center"
          onClick={(event) => event.stopPropagation()}
        >
          <Checkbox
            aria-label={t('common.select_row')}
            checked={isSelected}
            tabIndex={-1}
            className={cn(
              'group-focus-within/file:opacity-100 group-hover/file:opacity-100',
              selection.selected.length === 0 && 'opacity-0',
            )}
            onClick={(event) => {
              if (!event.shiftKey) return
              event.preventDefault()
              selection.extendTo(file.id)
            }}
            onCheckedChange={() => selection.toggle(file.id)}
          />
        </span>
      ),
      name:
        renamingId === file.id ? (
          <InlineRename
            value={file.name}
            onCancel={stopRenaming}
            onConfirm={(name) => {
              stopRenaming()
              void actions.rename(file, name)
            }}
          />
        ) : (
          <FileName file={file} />
        ),
      more: (
        <span onClick={(event) => event.stopPropagation()}>
          <MoreMenu
            name={file.name}
            getItems={getMenu}
            tabIndex={-1}
            aria-label={labelled(t('common.actions'), file.name)}
            className="opacity-0 group-focus-within/file:opacity-100 group-hover/file:opacity-100 data-[state=open]:opacity-100"
          />
        </span>
      ),
    }
    return (
      <CommandContextMenu key={file.id} location="webcontents.context" getExtraItems={getMenu}>
        <div
          role="row"
          // Made of what stands in it, its name would have those of its buttons, too.
          aria-label={[
            file.name,
            file.isMissing && t('file_preview.unavailable.title'),
            formatFileSize(file.size),
            formatMoment(file.updatedAt),
          ]
            .filter(Boolean)
            .join(', ')}
          data-file={file.id}
          aria-selected={isSelected}
          tabIndex={file.id === tabStopId ? 0 : -1}
          className={cn(
            'group/file cursor-default rounded-md text-sm select-none',
            isSelected ? 'bg-selected' : 'hover:bg-accent',
            !isSelected && file.id === openId && 'bg-secondary',
            file.isMissing && 'text-muted-foreground',
            layout === 'list' ? cn(ROW_CLASS_NAME, 'h-9') : 'relative flex min-w-0 flex-1 flex-col gap-2 p-2',
          )}
          onFocus={() => setReachedId(file.id)}
          onClick={(event) => press(event, file)}
          onKeyDown={(event) => pressKey(event, file)}
        >
          {layout === 'list' ? <RowCells {...parts} /> : <CardContent {...parts} />}
        </div>
      </CommandContextMenu>
    )
  }

  return (
    <DynamicVirtualList
      ref={list}
      scrollerRef={scroller}
      list={hasNext ? [...rows, null] : rows}
      getItemKey={(index) => rows[index]?.[0]?.id ?? 'more'}
      estimateSize={() => (layout === 'list' ? ROW_HEIGHT : CARD_HEIGHT)}
      className="min-h-0 flex-1 px-2 py-1"
    >
      {(row) =>
        row === null ? (
          <Sight key={files.length} onSeen={onLoadNext} />
        ) : layout === 'list' ? (
          row.map(draw)
        ) : (
          <div className="flex gap-2 pb-2">
            {row.map(draw)}
            {Array.from({ length: perRow - row.length }, (_, index) => (
              <span key={index} className="flex-1 p-2" />
            ))}
          </div>
        )
      }
    </DynamicVirtualList>
  )
}

/** Tells that the end of the list is near. */
function Sight({ onSeen }: { onSeen: () => void }) {
  const seen = useRef(onSeen)
  useEffect(() => seen.current(), [])
  return <div className="h-9" />
}

interface EntryParts {
  file: FileItem
  isSelected: boolean
  checkbox: ReactNode
  name: ReactNode
  more: ReactNode
}

function RowCells({ file, checkbox, name, more }: EntryParts) {
  return (
    <>
      {checkbox}
      <span role="gridcell" className="flex min-w-0 items-center gap-2.5">
        <Thumbnail file={file} className="size-5 rounded-sm [&:is(img)]:border" />
        {name}
      </span>
      <span
        role="gridcell"
        className={cn('truncate text-xs text-muted-foreground tabular-nums', DETAIL_CLASS_NAME)}
      >
        {formatFileSize(file.size)}
      </span>
      <span role="gridcell" className={cn('truncate text-xs text-muted-foreground', TYPE_CLASS_NAME)}>
        {getFormatLabel(file.format)}
      </span>
      <span
        role="gridcell"
        className={cn('truncate text-xs text-muted-foreground tabular-nums', DETAIL_CLASS_NAME)}
      >
        {formatMoment(file.updatedAt)}
      </span>
      {more}
    </>
  )
}

function CardContent({ file, checkbox, name, more }: EntryParts) {
  return (
    <>
      <span className="flex h-28 items-center justify-center overflow-hidden rounded-md bg-muted">
        <Thumbnail file={file} className="size-full [&[data-glyph]]:size-8" />
      </span>
      <span className="absolute top-3.5 left-3.5">{checkbox}</span>
      <span role="gridcell" className="flex h-7 min-w-0 items-center gap-1">
        <span className="flex min-w-0 flex-1">{name}</span>
        {more}
      </span>
    </>
  )
}

/** A long name keeps its ending in sight. */
function FileName({ file: { name, format } }: { file: FileItem }) {
  const ending = format && `.${format}`
  return (
    <span title={name} className="flex min-w-0">
      <span dir="auto" className="truncate">
        {name.slice(0, name.length - ending.length)}
      </span>
      <span className="shrink-0">{ending}</span>
    </span>
  )
}

/** The picture itself, or the glyph of its kind. */
function Thumbnail({ file, className }: { file: FileItem; className: string }) {
  const [isBroken, setIsBroken] = useState(false)
  const { t } = useTranslation()
  if (file.isMissing) {
    return (
      <span title={t('file_preview.unavailable.title')} className="flex shrink-0">
        <FileWarningIcon
          size={18}
          strokeWidth={1.6}
          className="text-warning"
          aria-label={t('file_preview.unavailable.title')}
        />
      </span>
    )
  }
  if (!file.previewUrl || isBroken) {
    return (
      <span data-glyph className={cn('flex shrink-0 items-center justify-center text-icon', className)}>
        <FileIcon name={file.name} size="90%" strokeWidth={1.6} />
      </span>
    )
  }
  return (
    <img
      src={file.previewUrl}
      alt=""
      loading="lazy"
      decoding="async"
      draggable={false}
      className={cn('shrink-0 object-cover', className)}
      onError={() => setIsBroken(true)}
    />
  )
}

/** Keys that are meant for a field, a button or a menu in the row are not for the row. */
function shouldIgnoreFileShortcut({
  defaultPrevented,
  target,
}: Pick<KeyboardEvent, 'defaultPrevented' | 'target'>): boolean {
  if (defaultPrevented) return true
  if (!(target instanceof Element)) return false
  if (target instanceof HTMLElement && target.isContentEditable) return true
  if (target.closest('[data-file-selection-checkbox]')) return false
  return target.closest('a[href], button, input, select, textarea, [role=button], [role=menuitem]') !== null
}
