import { loggerService } from './LoggerService'

const logger = loggerService.withContext('KeptTexts')

/** Keeps what somebody is writing over every end of the program; an empty text goes. */
export function keepText(key: string, text: string | undefined): void {
  try {
    if (text) localStorage.setItem(key, text)
    else localStorage.removeItem(key)
  } catch (error) {
    // The browser has room for fifty of the longest. The text stays in its field.
    logger.warn('What is being written could not be kept', { key, error })
  }
}
