import { toFileUrl } from '@shared/data/file'
import { PlusIcon, Trash2Icon } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, popup, Spinner, Tooltip } from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'
import { toLoadableAddress } from '@renderer/services/fileAddress'

import { PaintingSkeleton } from './artboard/PaintingSkeleton'
import type { PaintingData, PaintingFile } from './records/painting'

const NEAR_END = 120

export const getPaintingFileUrl = ({ path }: PaintingFile): string | undefined =>
  path && toLoadableAddress(toFileUrl(path))

interface PaintingStripProps {
  selectedPaintingId: string
  runningPaintingIds: ReadonlySet<string>
  items: readonly PaintingData[]
  hasMore: boolean
  loadMore: () => Promise<void>
  onDeletePainting: (painting: PaintingData) => void
  onSelectPainting: (painting: PaintingData) => void
  onAddPainting: () => void
}

/** All paintings by their pictures. */
export function PaintingStrip({
  selectedPaintingId,
  runningPaintingIds,
  items,
  hasMore,
  loadMore,
  onDeletePainting,
  onSelectPainting,
  onAddPainting,
}: PaintingStripProps) {
  const { t } = useTranslation()
  const strip = useRef<HTMLDivElement>(null)
  const newLabel = t('paintings.button.new.image')

  const askToDelete = async (painting: PaintingData) => {
    const title =
      painting.files.length > 1
        ? t('paintings.button.delete.image.confirm_versions')
        : t('paintings.button.delete.image.confirm')
    const isSure = await popup.confirmDeletion({ title })
    if (isSure) onDeletePainting(painting)
  }

  // Until there is something to scroll, nobody could ask for more.
  useEffect(() => {
    const element = strip.current
    if (hasMore && element && element.scrollHeight <= element.clientHeight) void loadMore()
  }, [hasMore, items.length, loadMore])

  return (
    <nav
      ref={strip}
      data-ui="paintings.painting-strip"
      aria-label={t('title.paintings')}
      className="scroll-fade flex w-20 shrink-0 flex-col items-center gap-2 overflow-y-auto pt-1 pb-2 [scrollbar-width:none]"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        if (hasMore && scrollHeight - scrollTop - clientHeight < NEAR_END) void loadMore()
      }}
    >
      <Tooltip content={newLabel} placement="right" delay={500}>
        <Button variant="ghost" size="icon" aria-label={newLabel} onClick={onAddPainting}>
          <PlusIcon aria-hidden />
        </Button>
      </Tooltip>
      {items.map((painting) => (
        <PaintingStripItem
          key={painting.id}
          painting={painting}
          selected={painting.id === selectedPaintingId}
          loading={runningPaintingIds.has(painting.id)}
          onDelete={() => void askToDelete(painting)}
          onSelect={() => onSelectPainting(painting)}
          selectLabel={t('paintings.button.select.image')}
          deleteLabel={t('paintings.button.delete.image.label')}
        />
      ))}
      {hasMore && <Spinner className="size-4" />}
    </nav>
  )
}

interface PaintingStripItemProps {
  painting: PaintingData
  selected: boolean
  loading: boolean
  onDelete: () => void
  onSelect: () => void
  selectLabel: string
  deleteLabel: string
}

function PaintingStripItem({
  painting,
  selected,
  loading,
  onDelete,
  onSelect,
  selectLabel,
  deleteLabel,
}: PaintingStripItemProps) {
  const preview = painting.files.find(({ path }) => path)
  const named = (label: string) => (painting.prompt ? labelled(label, painting.prompt) : label)
  return (
    <div
      data-ui="paintings.painting-strip-item"
      className={cn(
        'group relative size-14 shrink-0 overflow-hidden rounded-lg border bg-secondary',
        selected && 'ring-2 ring-primary ring-offset-2 ring-offset-sidebar',
      )}
    >
      {preview ? (
        <img src={getPaintingFileUrl(preview)} alt="" loading="lazy" className="size-full object-cover" />
      ) : (
        loading && <PaintingSkeleton columns={5} rows={5} />
      )}
      {loading && preview && (
        <span className="absolute inset-x-0 bottom-0 h-1 animate-pulse bg-primary" role="progressbar" />
      )}
      <button
        type="button"
        aria-label={named(selectLabel)}
        aria-current={selected}
        title={painting.prompt}
        className="absolute inset-0 rounded-lg"
        onClick={onSelect}
      />
      <button
        type="button"
        aria-label={named(deleteLabel)}
        className="absolute top-0.5 right-0.5 rounded-md bg-overlay p-1 text-white opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
        onClick={onDelete}
      >
        <Trash2Icon aria-hidden className="size-3" />
      </button>
    </div>
  )
}
