import { withoutSourceMarks } from '@shared/markdown/sourceMarks'
import { toPlainMarkdown } from '@shared/markdown/toPlainMarkdown'
import { cutAtWord } from '@shared/utils/cutAtWord'
import { splitSentences } from '@shared/utils/splitSentences'

import { toast } from '@renderer/components/kit'
import { markdownToPlainText } from '@renderer/components/message/markdown/source/markdownToPlainText'
import i18n from '@renderer/i18n'
import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService } from '@renderer/services/PreferenceService'

import { fetchMessagesSummary } from '@renderer/services/generate/generate'
import { type ExportedMessage, getMainTextContent } from './messageMarkdown'

const logger = loggerService.withContext('Export')

const firstLine = (markdown: string): string | undefined =>
  markdownToPlainText(toPlainMarkdown(markdown))
    .split('\n')
    // A form begins with lines to write on: "Physics test. Name: ______ Date: ______".
    .map((each) => each.replaceAll(/https?:\/\/\S+|_{3,}.*/g, '').trim())
    .find(Boolean)

/** No sentence ends within "Dear Ms. Okafor" and "Chapter 4. The harvest". */
const GOES_ON = /(?<!\p{L})(?:Mrs?|Ms|Mme|Dr|Dra|Prof|Sr|Sra|St|Nr|No)\.\s*$|^\p{L}+ (?:№ ?)?[\d.]+\.\s*$/u

/**
 * "Sure! Here is your letter." and "Certainly. Here it is." Half of all answers would have the same name. The first word of
 * "Canberra. Sydney is larger." is the answer.
 */
const CONSENT =
  /^(?:[^\s.!?！]{1,12}(?: [^\s.!?！]{1,12})?\s?[!！]\s*|(?:\p{L}{4,}(?:ly|lich|mente?|но)|Sure|Gerne?|Klar|Claro|Certo|Sigur)\.\s+)(?=\S)/u

function firstSentence(whole: string): string {
  const text = whole.replace(CONSENT, '')
  const ends = splitSentences(text).map(({ segment, index }) => index + segment.length)
  const end = ends.find((at) => !GOES_ON.test(text.slice(0, at)))
  return text.slice(0, end)
}

/** A heading of a lower level with more than an introduction before it names a part, such as "The serious part" of a speech. */
const LONGEST_INTRODUCTION = 300

function findHeading(markdown: string): string | undefined {
  const found = /^ {0,3}(#{1,6})[ \t]+(\S.*)$/m.exec(markdown)
  return found && (found[1] === '#' || found.index <= LONGEST_INTRODUCTION) ? found[2] : undefined
}

/** The heading of a text, or else its first sentence; that of a table says little, such as "City". */
export function getTitleFromString(text: string, length = 80): string {
  const whole = withoutSourceMarks(text)
  const heading = findHeading(whole.replaceAll(/^(```|~~~)[^]*?^\1/gm, ''))
  const line = firstLine(heading ?? whole.replaceAll(/^ {0,3}\|.*$/gm, '')) ?? firstLine(whole)
  const title = heading ? (line ?? '') : firstSentence(line ?? '')
  // "A speech of four minutes (about" was cut within the bracket.
  return cutAtWord(title.replace(/[.,:;。，、：；\s]+$/, ''), length).replace(/\s+\([^)]*$/, '')
}

export async function getMessageTitle(message: ExportedMessage, length = 60): Promise<string> {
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
