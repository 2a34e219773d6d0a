import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { loggerService } from '@renderer/services/LoggerService'

import { tellFailure } from '../../error/tellFailure'
import { getFileNameFromHtmlTitle } from '../markdown/source/plainText'

const logger = loggerService.withContext('HtmlArtifacts')

/** In the system's browser. */
export async function openArtifactExternally(html: string): Promise<void> {
  try {
    const path = await window.api.file.createTempFile('artifacts-preview.html')
    await window.api.file.write(path, html)
    await window.api.file.openPath(path)
  } catch (error) {
    logger.error('Failed to open HTML artifact externally', error as Error)
    tellFailure(error, 'chat.artifacts.preview.openExternal.error.content')
  }
}

export async function downloadArtifact(html: string, title: string): Promise<void> {
  try {
    const name = `${getFileNameFromHtmlTitle(title) || 'html-artifact'}.html`
    const path = await window.api.file.save(name, html)
    if (path) toast.success(i18n.t('message.download.success'))
  } catch (error) {
    logger.error('Failed to download HTML artifact', error as Error)
    tellFailure(error, 'message.download.failed')
  }
}
