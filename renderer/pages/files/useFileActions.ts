import { AbsoluteFilePathSchema, fileErrorCodes } from '@shared/data/file'
import { IpcError } from '@shared/ipc/IpcError'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { normalizeFilePreviewPath, toSafeFileUrl } from '@renderer/components/file-preview'
import { ImagePreviewService } from '@renderer/components/image-preview'
import { popup, say, toast } from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'
import { ipcApi } from '@renderer/services/ipcApi'
import { listNames } from '@renderer/services/files/listNames'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import type { FileItem } from './fileItems'
import {
  requestBatchedFileMutation,
  requestBatchedFileRecords,
  requestBatchedInternalEntryCreates,
} from './fileRequests'

const logger = loggerService.withContext('FilesPage')

interface EmbeddedPreview {
  id: string
  fileName: string
  filePath: string
  refreshKey: number
}

interface Failures {
  failed: readonly unknown[]
}

/** What can be done with files. `refresh` reads the list again, whatever came of it. */
export function useFileActions(refresh: () => Promise<unknown>) {
  const { t } = useTranslation()
  const [preview, setPreview] = useState<EmbeddedPreview>()
  const openings = useRef(0)

  const countFailures = (label: string, { failed }: Failures) => {
    if (failed.length > 0) logger.warn(`Some files failed: ${label}`, { failed })
    return failed.length
  }
  const tellNotAdded = (paths: readonly string[]) =>
    toast.error({
      title: t('files.error.add_failed', { count: paths.length }),
      description: listNames(paths),
    })
  /** Runs steps that each may fail for some files, and says so. */
  const change = async (message: string, steps: Promise<number>[]) => {
    const results = await Promise.allSettled(steps)
    const broken = results.find((result) => result.status === 'rejected')
    if (broken) {
      tellFailure(broken.reason, 'files.error.delete_failed', message)
    } else if (results.some((result) => result.status === 'fulfilled' && result.value > 0)) {
      toast.error(t('files.error.delete_partial_failed'))
    }
    await refresh()
  }
  const mutate = async (
    label: string,
    route: Parameters<typeof requestBatchedFileMutation>[0],
    items: readonly FileItem[],
  ) => {
    const ids = items.map(({ id }) => id)
    return countFailures(label, await requestBatchedFileMutation(route, ids))
  }

  const open = async ({ id, name, type }: Pick<FileItem, 'id' | 'name' | 'type'>) => {
    const opening = (openings.current += 1)
    try {
      const paths = await requestBatchedFileRecords('file.batch_get_physical_paths', [id])
      if (opening !== openings.current) return
      const path = paths[id]
      if (!path) throw new Error(`Physical path is unavailable for file ${id}`)
      const filePath = normalizeFilePreviewPath(path)
      if (type === 'image') {
        await ImagePreviewService.show(toSafeFileUrl(filePath))
        return
      }
      setPreview((shown) => ({
        id,
        fileName: name,
        filePath,
        refreshKey: shown?.filePath === filePath ? shown.refreshKey + 1 : 0,
      }))
      // It opens beside the list, which keeps the keyboard.
      say(labelled(t('common.preview'), name))
    } catch (error) {
      if (opening !== openings.current) return
      tellFailure(
        error,
        'files.preview.error',
        `Failed to open ${type === 'image' ? 'image' : 'file'} preview`,
      )
    }
  }

  return {
    preview,
    closePreview() {
      openings.current += 1
      setPreview(undefined)
    },

    open,

    /** Kept files go to the trash and linked ones out of the library; what lies in the trash is gone for good. */
    async remove(items: readonly FileItem[]): Promise<boolean> {
      const [first] = items
      if (!first) return false
      if (!first.trashed) {
        const kept = items.filter(({ origin }) => origin === 'internal')
        const linked = items.filter(({ origin }) => origin === 'external')
        await change('Failed to delete files', [
          mutate('file trash', 'file.batch_trash', kept),
          mutate('file remove external entries', 'file.batch_permanent_delete', linked),
        ])
        return true
      }
      const isSure = await popup.confirm({
        title:
          items.length === 1
            ? t('files.permanent_delete_confirm.one', { name: first.name })
            : t('files.permanent_delete_confirm.many', { count: items.length }),
        content: t('files.permanent_delete_confirm.description'),
        okText: t('files.permanent_delete'),
        okButtonProps: { danger: true },
      })
      if (!isSure) return false
      await change('Failed to delete files', [
        mutate('file permanent delete', 'file.batch_permanent_delete', items),
      ])
      return true
    },

    restore: (items: readonly FileItem[]) =>
      change('Failed to restore files', [mutate('file restore', 'file.batch_restore', items)]),

    async emptyTrash() {
      const isSure = await popup.confirm({
        title: t('files.empty_trash.title'),
        content: t('files.permanent_delete_confirm.description'),
        okText: t('files.empty_trash.label'),
        okButtonProps: { danger: true },
      })
      if (!isSure) return
      const empty = async () => countFailures('empty trash', await ipcApi.request('file.empty_trash'))
      await change('Failed to empty the trash', [empty()])
    },

    async rename({ id, name, format, type }: FileItem, typed: string) {
      const ending = `.${format}`
      const hasEnding = format && typed.toLowerCase().endsWith(ending.toLowerCase())
      const newName = hasEnding ? typed.slice(0, -ending.length) : typed
      if (typed === name || !newName) return
      try {
        await ipcApi.request('file.rename', { id, newName })
        // A linked file lies elsewhere now.
        if (preview?.id === id) await open({ id, name: format ? newName + ending : newName, type })
      } catch (error) {
        const isTaken = error instanceof IpcError && error.code === fileErrorCodes.NAME_TAKEN
        if (isTaken) toast.error(t('files.error.name_taken'))
        else tellFailure(error, 'files.error.rename_failed')
      }
      await refresh()
    },

    showInFolder: ({ id }: FileItem) =>
      ipcApi.request('file.show_in_folder', { kind: 'entry', entryId: id }).catch((error: unknown) => {
        tellFailure(error, 'files.preview.error', 'Failed to show file in folder')
      }),

    /** Keeps copies of the person's own files. */
    async add(paths: readonly string[]) {
      const absolute = paths.filter((path) => AbsoluteFilePathSchema.safeParse(path).success)
      if (absolute.length === 0) return
      try {
        const { succeeded, failed } = await requestBatchedInternalEntryCreates(absolute)
        if (succeeded.length > 0) say(listNames(succeeded.map(({ sourceRef }) => sourceRef)))
        if (countFailures('file add', { failed }) > 0) {
          tellNotAdded(failed.map(({ sourceRef }) => sourceRef))
        }
      } catch (error) {
        logger.error('Failed to add files', error as Error)
        tellNotAdded(absolute)
      }
      await refresh()
    },
  }
}

export type FileActions = ReturnType<typeof useFileActions>
