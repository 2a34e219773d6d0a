import { mainProcess } from '@renderer/services/testing'

import { useTranslation } from 'react-i18next'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'

import i18n, {
  appLanguageOptions,
  getDateLocale,
  getLanguageCode,
  initI18n,
  isAppLanguage,
  setDateLocale,
} from '.'

vi.spyOn(navigator, 'language', 'get').mockReturnValue('en-GB')

it('loads the texts of one language alone, and English where it has no others', async () => {
  mainProcess.setPreference('app.language', 'de-DE')
  await Promise.all([initI18n(), initI18n()])
  const Cancel = () => useTranslation().t('common.cancel')
  const screen = await render(<Cancel />)
  await expect.element(screen.getByText('Abbrechen')).toBeVisible()
  expect([document.documentElement.lang, getDateLocale()]).toEqual(['de-DE', 'de-DE'])
  expect(i18n.hasResourceBundle('en-US', 'translation')).toBe(false)

  await i18n.changeLanguage('xx-XX')
  await expect.element(screen.getByText('Cancel')).toBeVisible()
  expect(document.documentElement.lang).toBe('en-US')
})

it('reports texts that nobody wrote, unless the caller brought one', () => {
  mainProcess.logged.length = 0
  i18n.t('no.such.text', { defaultValue: '' })
  i18n.t('no.such.text')
  expect(mainProcess.logged.map(({ context, message }) => `${context}: ${message}`)).toEqual([
    'I18N: Missing key: no.such.text',
  ])
})

it('knows its languages', async () => {
  expect(appLanguageOptions).toContainEqual(expect.objectContaining({ value: 'vi-VN' }))
  expect([isAppLanguage('vi-VN'), isAppLanguage('vi')]).toEqual([true, false])
  mainProcess.setPreference('app.language', 'pt-PT')
  await vi.waitFor(async () => expect(await getLanguageCode()).toBe('pt'))
  setDateLocale('zh-TW')
  expect(getDateLocale()).toBe('zh-TW')
  setDateLocale('fr')
  expect(getDateLocale()).toBe('en')
  setDateLocale('en-US')
  expect(getDateLocale()).toBe('en-GB')
})
