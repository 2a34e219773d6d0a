import { loggerService } from '../core/logger'

const logger = loggerService.withContext('AppUpdaterService')

const ENGLISH = '<!--LANG:en-->'
const CHINESE = '<!--LANG:zh-CN-->'
const END = '<!--LANG:END-->'

/** The notes in the person's language, where they are written in several. */
export function selectReleaseNotes(notes: string | undefined, language: string | null): string | undefined {
  if (!notes?.includes(ENGLISH)) return notes
  const isChinese = language === 'zh-CN' || language === 'zh-TW'
  const chinese = between(notes, CHINESE, END)
  const section = (isChinese && chinese) || between(notes, ENGLISH, CHINESE)
  if (section !== undefined) return section
  logger.warn('Failed to extract language-specific release notes, using cleaned fallback')
  return [ENGLISH, CHINESE, END].reduce((text, mark) => text.replaceAll(mark, ''), notes).trim()
}

function between(text: string, start: string, end: string): string | undefined {
  const from = text.indexOf(start)
  const to = text.indexOf(end, from + start.length)
  return from < 0 || to < 0 ? undefined : text.slice(from + start.length, to).trim()
}
