import { withoutSourceMarks } from '@shared/markdown/sourceMarks'
import { cutAtWord } from '@shared/utils/cutAtWord'

import { toast } from '@renderer/components/kit'
import { markdownToPlainText } from '@renderer/components/message/markdown/source/markdownToPlainText'
import i18n from '@renderer/i18n'
import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService } from '@renderer/services/PreferenceService'

import { fetchMessagesSummary } from '@renderer/services/generate/generate'
import { type ExportedMessage, getMainTextContent } from './messageMarkdown'

const logger = loggerService.withContext('Export')

/** The first words of a text. */
export function getTitleFromString(text: string, length = 30): string {
  const lines = markdownToPlainText(withoutSourceMarks(text)).split('\n')
  const first = lines.find((line) => line.trim()) ?? ''
  return cutAtWord(first.trim(), length).replace(/[.,:;。，、：；\s]+$/, '')
}

export async function getMessageTitle(message: ExportedMessage, length = 30): Promise<string> {
  if (await preferenceService.get('data.export.markdown.use_topic_naming_for_message_title')) {
    const naming = fetchMessagesSummary({
      messages: [message as Parameters<typeof fetchMessagesSummary>[0]['messages'][0]],
    })
    const key = toast.loading({
      title: i18n.t('chat.topics.export.wait_for_title_naming'),
      promise: new Promise(() => {}),
    })
    const { text, ...failure } = await naming
    if (text) {
      toast.success({ key, title: i18n.t('chat.topics.export.title_naming_success') })
      return text
    }
    logger.error('Failed to generate title using topic naming, downgraded to default logic', failure)
    toast.error({ key, title: i18n.t('chat.topics.export.title_naming_failed') })
  }
  return getTitleFromString(getMainTextContent(message), length) || formatTime(message.createdAt, '')
}

/** "202612310905", with a separator "2026-12-31-09-05-00". */
export function formatTime(time: string | undefined, separator: string): string {
  const date = time ? new Date(time) : new Date()
  const parts = [
    date.getFullYear(),
    date.getMonth() + 1,
    date.getDate(),
    date.getHours(),
    date.getMinutes(),
    ...(separator ? [date.getSeconds()] : []),
  ]
  return parts.map((part) => String(part).padStart(2, '0')).join(separator)
}
