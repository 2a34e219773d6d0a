import { sanitizeFilename, toFileTitle } from '@shared/data/file'

import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { preferenceService } from '@renderer/services/PreferenceService'
import { tellFailure } from '@renderer/services/tellFailure'

import { projectBranchMessagesToUI } from '../tree/messageTree'
import { type ExportedMessage, messageToMarkdown, messageToMarkdownWithReasoning } from './messageMarkdown'
import { formatTime, getMessageTitle } from './titles'

/** One export at a time: each may wait for a dialog or a service. */
let isExporting = false
export const getExportState = (): boolean => isExporting
export const setExportingState = (next: boolean): void => void (isExporting = next)

interface Document {
  title: string | (() => Promise<string>)
  markdown: string | (() => Promise<string>)
}

const resolve = async (value: string | (() => Promise<string>)) =>
  typeof value === 'string' ? value : value()

/** Where the person says, or has said before; tells how it went. */
export async function saveMarkdown({ title, markdown }: Document, failureText: string): Promise<void> {
  if (isExporting) {
    toast.warning(i18n.t('message.warn.export.exporting'))
    return
  }
  isExporting = true
  let way: 'specified' | 'preconf' = 'specified'
  try {
    const folder = await preferenceService.get('data.export.markdown.path')
    if (folder) way = 'preconf'
    const name = sanitizeFilename(toFileTitle(await resolve(title)), '')
    if (folder) {
      const fileName = `${name} ${formatTime(undefined, '-')}.md`
      await window.api.file.write(`${folder}/${fileName}`, await resolve(markdown))
    } else if (!(await window.api.file.save(`${name}.md`, await resolve(markdown)))) return
    toast.success(i18n.t(`message.success.markdown.export.${way}`))
  } catch (error) {
    tellFailure(error, `message.error.markdown.export.${way}`, failureText)
  } finally {
    isExporting = false
  }
}

export const exportMarkdownContentAsFile = (title: string, markdown: string): Promise<void> =>
  saveMarkdown({ title, markdown }, 'Failed to export markdown content:')

export const exportMessageAsMarkdown = (
  message: ExportedMessage,
  includesReasoning = false,
  excludeCitations?: boolean,
): Promise<void> =>
  saveMarkdown(
    {
      title: () => getMessageTitle(message),
      markdown: () =>
        (includesReasoning ? messageToMarkdownWithReasoning : messageToMarkdown)(message, excludeCitations),
    },
    'Failed to export message as markdown:',
  )

/**
 * The branch on which the topic stands, oldest first. Whole pages are read, from the newest on, until there are
 * `maxMessages`.
 */
export async function getTopicMessagesForExport(
  topicId: string,
  { maxMessages = Infinity }: { maxMessages?: number } = {},
): Promise<ExportedMessage[]> {
  const pages: ExportedMessage[][] = []
  let count = 0
  let cursor: string | undefined
  do {
    const page = await dataApiService.get('/topics/:topicId/messages', {
      params: { topicId },
      query: { limit: 200, deferToolOutputs: true, cursor },
    })
    pages.unshift(
      projectBranchMessagesToUI(page.items).map(({ id, role, parts, metadata }) => ({
        id,
        role,
        parts,
        createdAt: metadata?.createdAt,
        messageSnapshot: metadata?.messageSnapshot,
      })),
    )
    count += page.items.length
    cursor = page.nextCursor
  } while (cursor && count < maxMessages)
  return pages.flat()
}
