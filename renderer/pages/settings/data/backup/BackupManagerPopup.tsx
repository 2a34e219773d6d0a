import type { BackupFileRecord, BackupTarget } from '@shared/ipc/backup'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  createPopup,
  DataTable,
  type DataTableColumn,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  popup,
  type PopupComponentProps,
  toast,
} from '@renderer/components/kit'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { formatFileSize, formatMoment } from '@renderer/i18n/formats'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { RestorePopup } from './RestorePopup'

/** The backups of a place: restored or deleted. */
function BackupManagerDialog({
  target,
  open,
  resolve,
}: PopupComponentProps<void> & { target: BackupTarget }) {
  const { t } = useTranslation()
  const { data: files = NONE, error, isRefreshing, refetch } = useIpcQuery('backup.list', { target })
  const [selected, setSelected] = useState<readonly (string | number)[]>([])
  const [isDeleting, setIsDeleting] = useState(false)
  const texts = target === 's3' ? 'settings.data.s3.manager' : 'settings.data.webdav.backup.manager'

  const remove = async (fileNames: string[]) => {
    const [fileName] = fileNames
    const isSingle = fileNames.length === 1
    const words = { fileName, count: fileNames.length }
    const isConfirmed = await popup.confirmDeletion({
      title: t(`${texts}.delete.confirm.title`),
      content: t(`${texts}.delete.confirm.${isSingle ? 'single' : 'multiple'}`, words),
    })
    if (!isConfirmed) return
    setIsDeleting(true)
    try {
      for (const name of fileNames) await ipcApi.request('backup.delete', { target, fileName: name })
      toast.success(t(`${texts}.delete.success.${isSingle ? 'single' : 'multiple'}`, words))
    } catch (failure) {
      const key = 'settings.data.webdav.backup.manager.delete.error'
      tellFailure(failure, key, 'Failed to delete a backup')
    }
    // Some may be gone even after a failure, and must not stand in the way of the next try.
    const left = new Set((await refetch())?.map((file) => file.fileName))
    setSelected((names) => names.filter((name) => left.has(String(name))))
    setIsDeleting(false)
  }

  const columns: DataTableColumn<BackupFileRecord>[] = [
    {
      accessorKey: 'fileName',
      header: t('settings.data.backup.columns.name'),
      meta: { className: 'max-w-0 w-full' },
      cell: ({ row }) => (
        // Its end names the computer.
        <span className="block wrap-anywhere">{row.original.fileName}</span>
      ),
    },
    {
      id: 'modified',
      accessorFn: ({ modifiedTime }) => Date.parse(modifiedTime) || 0,
      header: t('settings.data.backup.columns.modified'),
      meta: { className: 'whitespace-nowrap' },
      cell: ({ row }) => formatMoment(row.original.modifiedTime),
    },
    {
      accessorKey: 'size',
      header: t('settings.data.backup.columns.size'),
      meta: { align: 'right', className: 'whitespace-nowrap' },
      cell: ({ row }) => formatFileSize(row.original.size),
    },
    {
      id: 'actions',
      header: '',
      cell: ({ row: { original: file } }) => (
        <span data-ui={`ui.${target}-backup-manager`} className="flex justify-end gap-1">
          <Button
            variant="ghost"
            size="sm"
            disabled={isDeleting}
            onClick={() => void RestorePopup.show({ source: { target, fileName: file.fileName } })}
          >
            {t('settings.data.webdav.backup.manager.restore.text')}
          </Button>
          <Button
            variant="ghost"
            size="sm"
            disabled={isDeleting}
            onClick={() => void remove([file.fileName])}
          >
            {t('settings.data.webdav.backup.manager.delete.text')}
          </Button>
        </span>
      ),
    },
  ]

  return (
    <Dialog open={open} onOpenChange={(next) => !next && resolve()}>
      <DialogContent data-ui="settings.backup-manager" className="sm:[--dialog-width:860px]">
        <DialogHeader>
          <DialogTitle>{t('settings.data.backup.manage')}</DialogTitle>
        </DialogHeader>
        <DataTable
          columns={columns}
          data={error ? NONE : files}
          rowKey="fileName"
          loading={isRefreshing}
          maxHeight="50vh"
          selection={{ selectedRowKeys: selected, onChange: setSelected }}
          emptyText={
            error
              ? formatErrorMessageWithPrefix(error, t('settings.data.backup.load_failed'))
              : t('settings.data.webdav.noSync')
          }
        />
        <DialogFooter>
          <Button
            variant="outline"
            disabled={selected.length === 0}
            loading={isDeleting}
            onClick={() => void remove(selected.map(String))}
          >
            {t('settings.data.backup.delete_selected')}
          </Button>
          <Button variant="outline" disabled={isRefreshing} onClick={() => void refetch()}>
            {t('settings.data.backup.refresh')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

export const BackupManagerPopup = createPopup(BackupManagerDialog)

const NONE: BackupFileRecord[] = []
