import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { loggerService } from '@renderer/services/LoggerService'

import { getExportState, setExportingState } from '../saveMarkdown'
import { type ObsidianProcessingMethod, toObsidianLink } from './obsidianNote'

const logger = loggerService.withContext('Export')

interface ObsidianExport {
  vault: string
  folder: string
  title: string
  processingMethod: ObsidianProcessingMethod
  makeContent: () => Promise<string>
}

/**
 * Hands a note to Obsidian, by a link and the clipboard. True when that has worked; otherwise the user has been told,
 * and the clipboard is as it was unless the link itself has failed.
 */
export async function exportMarkdownToObsidian({ makeContent, ...place }: ObsidianExport): Promise<boolean> {
  const refuse = (key: string) => {
    toast.error(i18n.t(key))
    return false
  }
  if (getExportState()) {
    toast.warning(i18n.t('message.warn.export.exporting'))
    return false
  }
  if (!place.vault) return refuse('chat.topics.export.obsidian_no_vault_selected')
  if (!place.title.trim()) return refuse('chat.topics.export.obsidian_title_required')
  setExportingState(true)
  try {
    await navigator.clipboard.writeText(await makeContent())
    await window.api.shell.openExternal(toObsidianLink(place))
    toast.success(i18n.t('chat.topics.export.obsidian_export_success'))
    return true
  } catch (error) {
    logger.error('Failed to export to Obsidian:', error as Error)
    return refuse('chat.topics.export.obsidian_export_failed')
  } finally {
    setExportingState(false)
  }
}
