import { useTranslation } from 'react-i18next'

import { formatErrorMessage } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'

import { toast } from '../../kit'

const logger = loggerService.withContext('ResourceDialogs')

/** Tells the user, who may have closed the dialog already. */
export function useSaveFailure(kind: 'assistant' | 'agent', id: string): (error: unknown) => void {
  const { t } = useTranslation()
  return (error) => {
    logger.error(`Failed to auto-save ${kind} edit dialog`, { id, error })
    void toast.error({ title: t('library.config.save_failed'), description: formatErrorMessage(error) })
  }
}
