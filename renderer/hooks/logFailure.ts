import type { Logger } from '@renderer/services/LoggerService'

/** Notes what a write was about when it fails, and passes the failure on. */
export async function logFailure<Result>(
  logger: Logger,
  message: string,
  details: Record<string, unknown>,
  write: Promise<Result>,
): Promise<Result> {
  try {
    return await write
  } catch (error) {
    logger.error(message, { ...details, error })
    throw error
  }
}
