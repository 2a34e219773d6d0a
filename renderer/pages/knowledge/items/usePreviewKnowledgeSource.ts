import { getKnowledgeItemDisplayTitle, type KnowledgeItem, knowledgeErrorCodes } from '@shared/data/knowledge'
import { IpcError } from '@shared/ipc/IpcError'
import { useCallback, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { normalizeFilePreviewPath } from '@renderer/components/file-preview'
import { toast } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import type { KnowledgeFilePreview } from '../useKnowledgePage'

const logger = loggerService.withContext('usePreviewKnowledgeSource')

interface PreviewOptions {
  onPreviewFile: (preview: KnowledgeFilePreview) => void
  /** Names what is shown; once it changes, nobody waits for an earlier preview any more. */
  navigationKey?: string
}

/** Shows where an item comes from: a file and a saved page here, everything else in the program that it belongs to. */
export function usePreviewKnowledgeSource({ onPreviewFile, navigationKey }: PreviewOptions) {
  const { t } = useTranslation()
  const latest = useLatest({ onPreviewFile, t })
  const newest = useRef(0)
  const invalidatePreviewRequests = useCallback(() => void (newest.current += 1), [])
  useEffect(() => invalidatePreviewRequests, [invalidatePreviewRequests, navigationKey])

  const previewSource = useCallback(
    async (item: KnowledgeItem): Promise<void> => {
      const { t: translate } = latest.current
      const warn = () => toast.warning(translate('knowledge.data_source.preview.unavailable'))
      const request = ++newest.current
      const { id, type, data } = item
      const source = data.source.trim()
      if (!source) return void warn()
      try {
        if (type === 'file' || (type === 'url' && data.relativePath)) {
          const path = await ipcApi.request('knowledge.get_file_path', { itemId: id })
          if (request !== newest.current) return
          const fileName = getKnowledgeItemDisplayTitle(item)
          latest.current.onPreviewFile({ fileName, filePath: normalizeFilePreviewPath(path) })
        } else if (type === 'url') {
          if (!/^https?:$/.test(URL.parse(source)?.protocol ?? '')) return void warn()
          await ipcApi.request('system.shell.open_website', source)
        } else {
          await window.api.file.openPath(source)
        }
      } catch (error) {
        if (request !== newest.current) return
        logger.error('Failed to preview knowledge source', { id, type, source, error })
        const isGone = error instanceof IpcError && error.code === knowledgeErrorCodes.SOURCE_PATH_UNAVAILABLE
        if (isGone) warn()
        else tellFailure(error, 'knowledge.data_source.preview.failed')
      }
    },
    [latest],
  )
  return { previewSource, invalidatePreviewRequests }
}
