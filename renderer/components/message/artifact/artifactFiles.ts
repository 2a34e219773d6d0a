import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { tellFailure } from '@renderer/services/tellFailure'

import { getFileNameFromHtmlTitle } from '../markdown/source/plainText'

/** In the system's browser. */
export async function openArtifactExternally(html: string): Promise<void> {
  try {
    const path = await window.api.file.createTempFile('artifacts-preview.html')
    await window.api.file.write(path, html)
    await window.api.file.openPath(path)
  } catch (error) {
    tellFailure(
      error,
      'chat.artifacts.preview.openExternal.error.content',
      'Failed to open HTML artifact externally',
    )
  }
}

export async function downloadArtifact(html: string, title: string): Promise<void> {
  try {
    const name = `${getFileNameFromHtmlTitle(title) || 'html-artifact'}.html`
    const path = await window.api.file.save(name, html)
    if (path) toast.success(i18n.t('message.download.success'))
  } catch (error) {
    tellFailure(error, 'message.download.failed', 'Failed to download HTML artifact')
  }
}
