import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { resolveNotesPath } from '@renderer/hooks/notes/notesFolder'
import { usePreference } from '@renderer/hooks/usePreference'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('NotesPage')

const WARNING_MS = 10_000

/** The folder that the page shows; undefined until it is known. */
export function useNotesFolder(): string | undefined {
  const { t } = useTranslation()
  const [wished] = usePreference('feature.notes.path')
  const [found, setFound] = useState<{ wished: string; path: string }>()
  useEffect(() => {
    let isCurrent = true
    resolveNotesPath(wished).then(
      ({ path, isFallback }) => {
        if (!isCurrent) return
        setFound({ wished, path })
        // The setting stays: the disk may be plugged in again.
        if (isFallback) {
          toast.warning({
            title: t('notes.crossPlatformRestoreWarning', { path }),
            timeout: WARNING_MS,
          })
        }
      },
      (error: unknown) => logger.error('Failed to validate notes path:', error),
    )
    return () => {
      isCurrent = false
    }
  }, [wished, t])
  return found?.wished === wished ? found.path : undefined
}
