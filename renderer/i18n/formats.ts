import i18n from 'i18next'

import { createNameOrder } from '@shared/utils/compareNames'

import { getDateLocale } from './dateLocale'

/**
 * Dates, numbers and lists in the language of the program, whatever the system speaks. A component that shows them
 * uses `useTranslation` as well, so that it is drawn again in another language.
 */

type Moment = Date | string | number

/** Made once for each language: that takes longer than to write a hundred times. */
function perLanguage<Tool>(make: (language: string) => Tool): () => Tool {
  const made = new Map<string, Tool>()
  return () => {
    const language = getDateLocale()
    const tool = made.get(language) ?? make(language)
    made.set(language, tool)
    return tool
  }
}

const dates = (options: Intl.DateTimeFormatOptions) => {
  const format = perLanguage((language) => new Intl.DateTimeFormat(language, options))
  return (moment: Moment): string => {
    const date = new Date(moment)
    return Number.isNaN(date.getTime()) ? '' : format().format(date)
  }
}

/** "Mar 6, 2026, 9:05 AM"; empty, as all of these, for what is no time. */
export const formatMoment = dates({ dateStyle: 'medium', timeStyle: 'short' })
/** "Mar 6, 2026" */
export const formatDay = dates({ dateStyle: 'medium' })
/** "9:05:07 AM" */
export const formatClock = dates({ timeStyle: 'medium' })

/** "9:05 AM" */
export const formatTimeOfDay = dates({ timeStyle: 'short' })
const dayOfYear = dates({ month: 'short', day: 'numeric' })

/** For narrow places: "9:05 AM" today, "Mar 6 9:05 AM" this year, else "Mar 6, 2026". */
export function formatMomentShort(moment: Moment, now: Moment = Date.now()): string {
  const [date, today] = [new Date(moment), new Date(now)]
  if (date.toDateString() === today.toDateString()) return formatTimeOfDay(date)
  return date.getFullYear() === today.getFullYear()
    ? `${dayOfYear(date)} ${formatTimeOfDay(date)}`
    : formatDay(date)
}

/** "Mar 6" this year, else "Mar 6, 2026" */
export const formatDayShort = (moment: Moment, now: Moment = Date.now()): string =>
  new Date(moment).getFullYear() === new Date(now).getFullYear() ? dayOfYear(moment) : formatDay(moment)

const numbers = (options?: Intl.NumberFormatOptions) => {
  const format = perLanguage((language) => new Intl.NumberFormat(language, options))
  return (value: number): string => format().format(value)
}

/** "1,234" */
export const formatNumber = numbers()
/** "1.2K": for numbers whose last digits nobody needs. German and Chinese write all of them, as `formatNumber` does. */
export const formatCount = numbers({ notation: 'compact', maximumFractionDigits: 1, useGrouping: true })
/** "45%" for 0.45 */
export const formatPercent = numbers({ style: 'percent' })

const decimals = [0, 1, 2].map((digits) =>
  numbers({ minimumFractionDigits: digits, maximumFractionDigits: digits, useGrouping: false }),
)

/** "0.5" */
export const formatDecimal = (value: number, digits: 0 | 1 | 2): string => decimals[digits]!(value)

const sizeUnits = perLanguage((language) =>
  ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte'].map((unit) =>
    new Intl.NumberFormat(language, { style: 'unit', unit, unitDisplay: 'narrow' })
      .formatToParts(1)
      .find(({ type }) => type === 'unit')!
      .value.replace(/^(?:byte|k|к)/, (start) => start[0]!.toUpperCase()),
  ),
)

/** "812 B", "1.5 KB", "24 MB"; in French "1,5 Mo" */
export function formatFileSize(bytes: number): string {
  if (!Number.isFinite(bytes)) return '—'
  const units = sizeUnits()
  const power = bytes < 1024 ? 0 : Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), units.length - 1)
  const size = bytes / 1024 ** power
  return `${formatDecimal(size, power > 0 && size < 9.95 ? 1 : 0)} ${units[power]}`
}

const lists = perLanguage(
  (language) => new Intl.ListFormat(language, { type: 'conjunction', style: 'narrow' }),
)

/** "Ada, Ben, Cleo" */
export const formatList = (items: Iterable<string>): string => lists().format(items)

/** "Delete: Ada": what something is or does, and the thing itself. */
export const labelled = (label: string, value: string | number): string =>
  i18n.t('common.labelled', { label, value })

/** "Download (90 MB)" */
export const withNote = (text: string, note: string): string => i18n.t('common.with_note', { text, note })

/** “Ada” */
export const quoted = (text: string): string => i18n.t('common.quoted', { text })

const languageNames = perLanguage(
  (language) => new Intl.DisplayNames(language, { type: 'language', fallback: 'none' }),
)

/** "American English", with a capital as at the beginning of a line; nothing for a language that nobody knows. */
export function formatLanguage(code: string): string | undefined {
  const name = languageNames().of(code)
  return name && capitalize(name)
}

const ALPHABET = Array.from('abcdefghijklmnopqrstuvwxyz')

/** The code of a language by its name: few people know that Kazakh is "kk". */
export function findLanguageCode(name: string): string | undefined {
  const wanted = name.trim().toLocaleLowerCase()
  const codes = ALPHABET.flatMap((first) => ALPHABET.map((second) => first + second))
  const found = codes.find((code) => wanted && languageNames().of(code)?.toLocaleLowerCase() === wanted)
  // Yiddish has an old code, too.
  return found && Intl.getCanonicalLocales(found)[0]
}

/** As at the beginning of a line. The rules of Greek would take the accent off, which only words all in capitals lack. */
export const capitalize = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)

const dateFields = perLanguage((language) => new Intl.DisplayNames(language, { type: 'dateTimeField' }))

/** "hour" */
export const nameDateField = (field: 'year' | 'month' | 'hour' | 'minute'): string =>
  dateFields().of(field) ?? field

const nameOrder = perLanguage(createNameOrder)

/** As people order names: "file2" before "file10". */
export const compareNames = (one: string, other: string): number => nameOrder()(one, other)
