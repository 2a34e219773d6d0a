import type { FileDialogOptions } from '@shared/ipc/fileBridge'
import {
  CircleAlertIcon,
  CircleCheckIcon,
  CircleIcon,
  FileArchiveIcon,
  FolderIcon,
  UploadIcon,
} from 'lucide-react'
import { type DragEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { formatErrorMessage } from '@renderer/services/errors'

import {
  Alert,
  Button,
  cn,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogTitle,
  LoadingIcon,
  Scrollbar,
  toast,
  useDrag,
} from '../../../kit'
import { createImportItem, type ImportItem, inspectDroppedFiles, installImportItem } from './importBatch'

interface ImportSkillDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  /** What the dialog begins with. */
  dropped?: readonly File[]
}

/** Installs skills from archives and folders of this computer. */
export function ImportSkillDialog({ open, onOpenChange, dropped }: ImportSkillDialogProps) {
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent data-ui="resource-catalog.import-skill-dialog" className="flex flex-col gap-5">
        <div className="flex flex-col gap-1.5">
          <DialogTitle>{t('library.skill_add.local_import')}</DialogTitle>
          <DialogDescription>{t('library.skill_import.help')}</DialogDescription>
        </div>
        <ImportForm dropped={dropped} onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

/** Mounted with each opening, so that nothing is left of the last one. */
function ImportForm({ dropped, onClose }: { dropped?: readonly File[]; onClose: () => void }) {
  const { t } = useTranslation()
  const { items, error, isBusy, run } = useImportBatch(onClose)
  const hasBegun = useRef(false)
  useEffect(() => {
    if (!dropped || hasBegun.current) return
    hasBegun.current = true
    void run(() => inspectDroppedFiles(dropped))
  }, [dropped, run])

  const pick = (kind: 'zip' | 'directory', options: FileDialogOptions) =>
    run(async () => {
      const chosen = await window.api.file.select(options)
      return (chosen ?? []).map(({ path }) => createImportItem(kind, path))
    })
  const drag = useDrag((event: DragEvent) => {
    const files = [...event.dataTransfer.files]
    return run(() => inspectDroppedFiles(files))
  })
  return (
    <>
      <div
        className={cn(
          'flex flex-col items-center gap-3 rounded-xl border border-dashed p-6',
          drag.isDragging && !isBusy && 'border-primary bg-primary/5',
        )}
        onDragEnter={drag.handleDragEnter}
        onDragOver={drag.handleDragOver}
        onDragLeave={drag.handleDragLeave}
        onDrop={drag.handleDrop}
      >
        <UploadIcon aria-hidden size={20} className="text-icon" />
        <p className="text-sm text-muted-foreground">{t('library.skill_import.drop')}</p>
        <div className="flex flex-wrap justify-center gap-2">
          <Button
            variant="outline"
            size="sm"
            disabled={isBusy}
            onClick={() =>
              void pick('zip', {
                properties: ['openFile', 'multiSelections'],
                filters: [{ name: 'ZIP', extensions: ['zip'] }],
              })
            }
          >
            <FileArchiveIcon aria-hidden />
            {t('library.skill_import.choose_zip')}
          </Button>
          <Button
            variant="outline"
            size="sm"
            disabled={isBusy}
            onClick={() => void pick('directory', { properties: ['openDirectory', 'multiSelections'] })}
          >
            <FolderIcon aria-hidden />
            {t('library.skill_import.choose_folder')}
          </Button>
        </div>
      </div>
      {items.length > 0 && <ImportResultList items={items} />}
      {error && <Alert type="error" showIcon message={error} />}
    </>
  )
}

/** Installs one after another. It closes the dialog when all went well; else the list says why not. */
function useImportBatch(onClose: () => void) {
  const { t } = useTranslation()
  const [items, setItems] = useState<readonly ImportItem[]>([])
  const [error, setError] = useState<string>()
  const [isBusy, setIsBusy] = useState(false)
  const isRunning = useRef(false)

  const installAll = async (batch: readonly ImportItem[]): Promise<void> => {
    const update = (id: string, changes: Partial<ImportItem>) =>
      setItems((current) => current.map((item) => (item.id === id ? { ...item, ...changes } : item)))
    setItems(batch)
    const installed: string[] = []
    for (const item of batch) {
      if (item.kind === 'other') {
        update(item.id, { status: 'error', error: t('settings.skills.invalidFormat') })
        continue
      }
      update(item.id, { status: 'installing' })
      try {
        const { name } = await installImportItem(item)
        installed.push(name)
        update(item.id, { status: 'success', skillName: name })
      } catch (failure) {
        update(item.id, { status: 'error', error: formatErrorMessage(failure) })
      }
    }
    const [total, success] = [batch.length, installed.length]
    if (success === total) {
      toast.success(
        total === 1
          ? t('settings.skills.installSuccess', { name: installed[0] })
          : t('settings.skills.batchInstallComplete', { count: total }),
      )
      onClose()
    } else if (total > 1 && batch.some(({ kind }) => kind !== 'other')) {
      setError(t('settings.skills.batchInstallPartialFailed', { success, total, failed: total - success }))
    }
  }
  const run = async (find: () => Promise<ImportItem[]>): Promise<void> => {
    if (isRunning.current) return
    isRunning.current = true
    setIsBusy(true)
    try {
      const batch = await find()
      if (batch.length) {
        setError(undefined)
        await installAll(batch)
      }
    } catch (failure) {
      setError(formatErrorMessage(failure))
    } finally {
      isRunning.current = false
      setIsBusy(false)
    }
  }
  return { items, error, isBusy, run }
}

const ImportResultList = ({ items }: { items: readonly ImportItem[] }) => {
  const { t } = useTranslation()
  const detailOf = ({ status, error }: ImportItem) =>
    ({
      pending: t('settings.skills.batchInstallQueued'),
      installing: t('common.loading'),
      error,
      success: undefined,
    })[status]
  return (
    <Scrollbar className="max-h-48 rounded-xl border bg-card">
      <ul className="divide-y">
        {items.map((item) => {
          const name = item.skillName ?? item.name
          const detail = detailOf(item)
          return (
            <li key={item.id} className="flex items-start gap-3 px-3.5 py-2.5">
              <span className="flex h-5 items-center">
                <ImportItemStatusIcon status={item.status} />
              </span>
              <div className="min-w-0 flex-1">
                <p className="truncate text-sm" title={name}>
                  {name}
                </p>
                {detail && (
                  <p className="text-xs wrap-anywhere text-muted-foreground" title={detail}>
                    {detail}
                  </p>
                )}
              </div>
            </li>
          )
        })}
      </ul>
    </Scrollbar>
  )
}

const ImportItemStatusIcon = ({ status }: Pick<ImportItem, 'status'>) => (
  <span data-ui="resource-catalog.import-item-status-icon" className="flex">
    {status === 'installing' ? (
      <LoadingIcon aria-hidden size={16} className="text-icon" />
    ) : status === 'success' ? (
      <CircleCheckIcon aria-hidden size={16} className="text-success" />
    ) : status === 'error' ? (
      <CircleAlertIcon aria-hidden size={16} className="text-destructive" />
    ) : (
      <CircleIcon aria-hidden size={16} className="scale-50 text-icon" />
    )}
  </span>
)
