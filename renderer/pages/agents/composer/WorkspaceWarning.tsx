import { createFilePathHandle } from '@shared/data/file'
import { TriangleAlertIcon } from 'lucide-react'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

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
  const { data: found, isRefreshing, refetch } = useIpcQuery('file.get_metadata', createFilePathHandle(path))
  const isMissing = found !== undefined && found?.kind !== 'directory'
  useEffect(() => {
    // Somebody may have plugged the disk in again meanwhile.
    const look = () => void refetch()
    window.addEventListener('focus', look)
    const timer = isMissing && !isRefreshing ? setTimeout(look, LOOK_AGAIN_MS) : undefined
    return () => {
      window.removeEventListener('focus', look)
      clearTimeout(timer)
    }
  }, [isMissing, isRefreshing, refetch])
  return isMissing
}
