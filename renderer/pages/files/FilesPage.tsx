import { LayoutGridIcon, ListIcon, PlusIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import {
  Button,
  cn,
  EmptyState,
  ResizableHandle,
  ResizablePanel,
  ResizablePanelGroup,
  say,
  SegmentedControl,
} from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import { labelled } from '@renderer/i18n/formats'
import { getFilesFromDropEvent } from '@renderer/services/files/droppedFiles'
import { PageFrame } from '@renderer/shell/page/PageFrame'
import { PreviewedFile } from '@renderer/shell/page/PreviewedFile'

import { FileEntries, type FileLayout } from './FileEntries'
import type { FileItem } from './fileItems'
import { FileListHeader } from './FileListHeader'
import { FileSidebar, labelKeyOf } from './FileSidebar'
import { FileToolbar } from './FileToolbar'
import { useFileActions } from './useFileActions'
import { type FileFilter, type Sort, type SortKey, useFileCounts, useFiles } from './useFiles'
import { useFileSelection } from './useFileSelection'

/** All files that the application keeps or knows of, with a trash that gives back. */
export function FilesPage() {
  const { t } = useTranslation()
  const [filter, setFilter] = useState<FileFilter>({ kind: 'library', value: 'all' })
  const [sort, setSort] = useState<Sort>({ sortKey: 'updatedAt', sortDir: 'desc' })
  const [layout, setLayout] = useState<FileLayout>('list')
  const [openId, setOpenId] = useState<string>()

  const { files, total, isLoading, error, hasNext, loadNext, refresh } = useFiles(filter, sort)
  const selection = useFileSelection(files)
  const fileActions = useFileActions(refresh)
  const fileCounts = useFileCounts()
  const { preview } = fileActions
  const isTrash = filter.value === 'trash'

  const latest = useLatest({ files, filter, hasNext })
  /** Also those that nobody has scrolled to yet: what is deleted then is all of them. */
  const selectAll = async () => {
    selection.selectAll(files)
    while (latest.current.hasNext && latest.current.filter === filter) {
      await loadNext()
      await new Promise(requestAnimationFrame)
      if (latest.current.filter === filter) selection.selectAll(latest.current.files)
    }
  }

  const open = (file: FileItem) => {
    if (file.isMissing) return
    setOpenId(file.type === 'image' ? undefined : file.id)
    void fileActions.open(file)
  }
  const close = () => {
    setOpenId(undefined)
    fileActions.closePreview()
  }
  const remove = async (items: readonly FileItem[]) => {
    const isDone = await fileActions.remove(items)
    if (isDone && items.some(({ id }) => id === openId)) close()
    return isDone
  }
  const actions = { ...fileActions, remove }
  const choose = (next: FileFilter) => {
    selection.clear()
    close()
    setFilter(next)
    say(labelled(t(labelKeyOf(next)), fileCounts[next.value] ?? 0))
  }
  const sortBy = (sortKey: SortKey) =>
    setSort((now) => ({
      sortKey,
      sortDir: now.sortKey === sortKey && now.sortDir === 'asc' ? 'desc' : 'asc',
    }))
  const addFiles = async () => {
    const picked = await window.api.file.select({ properties: ['openFile', 'multiSelections'] })
    await actions.add((picked ?? []).map(({ path }) => path))
  }

  return (
    <PageFrame list={<FileSidebar filter={filter} onFilterChange={choose} fileCounts={fileCounts} />}>
      <ResizablePanelGroup className="@container/sheet">
        <ResizablePanel
          id="files"
          defaultSize={45}
          minSize={25}
          className={cn('@container/files flex flex-col', preview && '@max-xl/sheet:hidden')}
        >
          <div
            className="flex min-h-0 flex-1 flex-col"
            onDragOver={(event) => event.preventDefault()}
            onDrop={(event) => {
              event.preventDefault()
              void getFilesFromDropEvent(event.nativeEvent).then((dropped) =>
                actions.add(dropped.map(({ path }) => path)),
              )
            }}
          >
            <div className="flex h-(--navbar-height) shrink-0 items-center justify-end gap-2 pr-3 pl-5">
              <h1
                title={t(labelKeyOf(filter))}
                // A letter or two would be left of it; the list beside it says the same.
                className="min-w-0 flex-1 truncate text-sm font-semibold @max-[23rem]/files:sr-only"
              >
                {t(labelKeyOf(filter))}
              </h1>
              {selection.selected.length > 0 ? (
                <FileToolbar
                  isTrash={isTrash}
                  selectedCount={selection.selected.length}
                  batchDeleteLabel={t(isTrash ? 'files.permanent_delete' : 'files.delete.label')}
                  onBatchDelete={() =>
                    void actions.remove(selection.selected).then((isDone) => isDone && selection.clear())
                  }
                  onBatchRestore={() => void actions.restore(selection.selected).then(selection.clear)}
                />
              ) : isTrash ? (
                <Button
                  variant="outline"
                  size="sm"
                  disabled={total === 0}
                  onClick={() => void actions.emptyTrash()}
                >
                  {t('files.empty_trash.label')}
                </Button>
              ) : (
                <Button variant="outline" size="sm" onClick={() => void addFiles()}>
                  <PlusIcon aria-hidden size={14} />
                  {t('files.add')}
                </Button>
              )}
              <LayoutSwitch layout={layout} onChange={setLayout} />
            </div>
            {error ? (
              <ReadFailure error={error} onRetry={refresh} />
            ) : files.length === 0 ? (
              !isLoading && (
                <EmptyState
                  title={t(isTrash ? 'files.empty.trash' : 'files.empty.title')}
                  description={t(isTrash ? 'files.empty.trash_description' : 'files.empty.description')}
                />
              )
            ) : (
              <div
                role="grid"
                aria-label={t('files.title')}
                aria-multiselectable
                className="flex min-h-0 flex-1 flex-col"
              >
                {layout === 'list' && (
                  <FileListHeader
                    visibleSelectionState={selection.state}
                    onSelectAll={(isSelected) => (isSelected ? void selectAll() : selection.clear())}
                    {...sort}
                    onSort={sortBy}
                  />
                )}
                <FileEntries
                  key={`${filter.value}:${layout}`}
                  files={files}
                  layout={layout}
                  selection={selection}
                  actions={actions}
                  openId={openId}
                  onOpen={open}
                  hasNext={hasNext}
                  onLoadNext={() => void loadNext()}
                />
              </div>
            )}
          </div>
        </ResizablePanel>
        {preview && (
          <ResizableHandle aria-label={t('common.resize_panel')} className="@max-xl/sheet:hidden" />
        )}
        {preview && (
          <ResizablePanel id="preview" defaultSize={55} minSize={30}>
            <PreviewedFile file={preview} onClose={close} />
          </ResizablePanel>
        )}
      </ResizablePanelGroup>
    </PageFrame>
  )
}

interface LayoutSwitchProps {
  layout: FileLayout
  onChange: (layout: FileLayout) => void
}

function LayoutSwitch({ layout, onChange }: LayoutSwitchProps) {
  const { t } = useTranslation()
  const labelled = (icon: ReactNode, label: string) => (
    <>
      {icon}
      <span className="sr-only">{label}</span>
    </>
  )
  return (
    <SegmentedControl
      size="sm"
      aria-label={t('files.layout.label')}
      value={layout}
      onValueChange={onChange}
      options={[
        { value: 'list', label: labelled(<ListIcon aria-hidden size={14} />, t('files.layout.list')) },
        { value: 'grid', label: labelled(<LayoutGridIcon aria-hidden size={14} />, t('files.layout.grid')) },
      ]}
    />
  )
}
