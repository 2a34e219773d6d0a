import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { convertImageToPng, getImageBlobFromSource } from '@renderer/services/images'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('copyImage')

/** Puts a picture on the clipboard and says so; answers whether it worked. */
export async function copyImage(source: string | Blob): Promise<boolean> {
  try {
    const blob = typeof source === 'string' ? await getImageBlobFromSource(source) : source
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': convertImageToPng(blob) })])
    toast.success(i18n.t('message.copy.success'))
    return true
  } catch (error) {
    logger.error(`Failed to copy image: ${(error as Error).message}`, error as Error)
    toast.error(i18n.t('message.copy.failed'))
    return false
  }
}
