import { app } from '@runtime'
import { afterEach, expect, it, vi } from 'vitest'

import { getAppLanguage, getDateLocale, getI18n, t } from './i18n'

afterEach(() => vi.restoreAllMocks())

it('finds a text by its key, in English when there is no other, and fills in what is given', () => {
  expect(t('dialog.save_file')).toBe('Save file')
  expect(t('dialog.save_file', undefined, 'tlh')).toBe('Save file')
  expect(t('dialog')).toBe('dialog')
  expect(t('dialog.constructor')).toBe('dialog.constructor')

  const texts = getI18n().translation as Record<string, string>
  texts.test = '{{ count }} of {{total}}'
  expect(t('test', { count: 3 })).toBe('3 of {{total}}')
  delete texts.test
})

it.each([
  ['de-DE', 'de-DE', 'de-DE'],
  ['en-GB', 'en-US', 'en-GB'],
  ['de', 'de-DE', 'de-DE'],
  ['pt-BR', 'pt-PT', 'pt-BR'],
  ['zh-Hant-HK', 'zh-TW', 'zh-Hant-HK'],
  ['zh', 'zh-CN', 'zh-CN'],
  ['nl-NL', 'en-US', 'en-NL'],
  ['tlh', 'en-US', 'en-US'],
])('speaks to a system in %s in %s, and writes dates as in %s', (locale, language, dates) => {
  vi.spyOn(app, 'getLocale').mockReturnValue(locale)
  expect([getAppLanguage(), getDateLocale()]).toEqual([language, dates])
})
