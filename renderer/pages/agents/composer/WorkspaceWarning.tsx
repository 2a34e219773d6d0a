import { createFilePathHandle } from '@shared/data/file'
import { TriangleAlertIcon } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('WorkspaceWarning')

/** Says that the folder of a session is gone, before a message is sent in vain. */
export function WorkspaceWarning({ path }: { path: string }) {
  const { t } = useTranslation()
  const isMissing = useIsFolderMissing(path)
  if (!isMissing) return null
  return (
    <p role="status" className="flex items-center gap-1.5 px-3 pt-2 text-xs text-warning">
      <TriangleAlertIcon aria-hidden size={14} className="shrink-0" />
      <span className="min-w-0 break-words">
        {t('agent.session.workspace_status.inaccessible', { path })}
      </span>
    </p>
  )
}

const LOOK_AGAIN_MS = 3000

function useIsFolderMissing(path: string): boolean {
  const [missingPath, setMissingPath] = useState<string>()
  const isMissing = missingPath === path
  useEffect(() => {
    let isWanted = true
    const check = async () => {
      let isMissing = false
      try {
        const found = await ipcApi.request('file.get_metadata', createFilePathHandle(path))
        isMissing = found?.kind !== 'directory'
      } catch (error) {
        logger.warn('Failed to check agent workspace path status', error)
      }
      if (isWanted) setMissingPath(isMissing ? path : undefined)
    }
    void check()
    // Somebody may have plugged the disk in again meanwhile.
    window.addEventListener('focus', check)
    const timer = isMissing ? setInterval(check, LOOK_AGAIN_MS) : undefined
    return () => {
      isWanted = false
      window.removeEventListener('focus', check)
      clearInterval(timer)
    }
  }, [path, isMissing])
  return isMissing
}
