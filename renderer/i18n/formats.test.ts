import { afterEach, expect, it } from 'vitest'

import { setDateLocale } from './dateLocale'
import {
  capitalize,
  compareNames,
  formatFileSize,
  formatList,
  formatMoment,
  formatDayShort,
  formatMomentShort,
  formatPercent,
} from './formats'

afterEach(() => setDateLocale('en-US'))

it.each([
  ['en-US', '812 B', '1.5 KB', '24 MB', '45%'],
  ['de-DE', '812 B', '1,5 KB', '24 MB', '45 %'],
  ['fr-FR', '812 o', '1,5 Ko', '24 Mo', '45 %'],
  ['ru-RU', '812 Б', '1,5 КБ', '24 МБ', '45 %'],
])('writes numbers in %s', (language, ...expected) => {
  setDateLocale(language)
  const texts = [...[812, 1536, 24 * 1024 ** 2].map(formatFileSize), formatPercent(0.45)]
  expect(texts.map((text) => text.replaceAll(/\s/g, ' '))).toEqual(expected)
})

it('leaves out what everybody knows of a time', () => {
  setDateLocale('de-DE')
  const now = '2026-03-06T12:00:00'
  expect(formatMomentShort('2026-03-06T09:05:00', now)).toBe('09:05')
  expect(formatMomentShort('2026-03-05T23:59:00', now)).toMatch(/^5\. März.*23:59$/)
  expect(formatMomentShort('2025-12-31T23:59:00', now)).toBe('31.12.2025')
  expect(formatDayShort('2026-03-05T23:59:00', now)).toBe('5. März')
  expect(formatMoment('soon')).toBe('')
})

it('lists and sorts by the language', () => {
  setDateLocale('zh-CN')
  expect(formatList(['甲', '乙', '丙'])).toBe('甲、乙、丙')
  const names = ['重庆', '北京', '安徽', 'file10', 'file2']
  expect(names.toSorted(compareNames).join(' ')).toBe('安徽 北京 重庆 file2 file10')
})

it('begins a line with a capital that keeps its accent', () => {
  setDateLocale('el-GR')
  expect(capitalize('έψαξε')).toBe('Έψαξε')
})
