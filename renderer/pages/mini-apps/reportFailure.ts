import { toDataApiError } from '@shared/data/api/errors'
import type { TFunction } from 'i18next'

import { toast } from '@renderer/components/kit'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('MiniApps')

/** For what the user has done and could not be stored. */
export const reportFailure =
  (t: TFunction, fallbackKey: string) =>
  (reason: unknown): void => {
    const { code, message } = toDataApiError(reason)
    logger.error('mutation failed', { code, message })
    toast.error(message || t(fallbackKey))
  }
