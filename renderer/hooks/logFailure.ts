import type { Logger } from '@renderer/services/LoggerService'

/** Logs a failed write with its details, and throws the error again. */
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
