import { application, SHUTDOWN_TIMEOUT_MS } from '../core/application'
import { loggerService } from '../core/logger'

const logger = loggerService.withContext('UserData')

/** Ends the services in good order, unless that takes too long, and starts the program anew. */
export async function shutDownAndRelaunch(): Promise<never> {
  const timer = setTimeout(() => {
    logger.warn('Shutdown timed out before relaunch — relaunching anyway')
    void application.relaunch()
  }, SHUTDOWN_TIMEOUT_MS)
  try {
    await application.shutdown()
  } catch (error) {
    logger.error('Error during shutdown before relaunch:', error)
  }
  clearTimeout(timer)
  return application.relaunch()
}
