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

it('falls back to English, for a whole language as for one text', async () => {
  await Promise.all([initI18n(), initI18n()])
  expect(i18n.language).toBe('en-US')
  expect(i18n.t('common.cancel')).toBe('Cancel')

  i18n.addResource('de-DE', 'translation', 'common.cancel', 'Abbrechen')
  const Buttons = () => {
    const { t } = useTranslation()
    return (
      <p>
        {t('common.cancel')} {t('common.close')}
      </p>
    )
  }
  const screen = await render(<Buttons />)
  await i18n.changeLanguage('de-DE')
  await expect.element(screen.getByText('Abbrechen Close')).toBeVisible()
  expect(document.documentElement.lang).toBe('de-DE')
  await i18n.changeLanguage('xx-XX') // Has no texts.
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
  expect(appLanguageOptions).toHaveLength(12)
  expect([isAppLanguage('vi-VN'), isAppLanguage('vi')]).toEqual([true, false])
  mainProcess.setPreference('app.language', 'pt-PT')
  await vi.waitFor(async () => expect(await getLanguageCode()).toBe('pt'))
  setDateLocale('zh-TW')
  expect(getDateLocale()).toBe('zh-TW')
  setDateLocale('fr')
  expect(getDateLocale()).toBe('en')
})
