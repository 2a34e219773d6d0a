import { Suspense } from 'react'
import { useTranslation } from 'react-i18next'

import { SettingGroup, SettingSelect, SettingText, useSetting } from '@renderer/components/settings'
import { toPlainAddress } from '@renderer/services/webAddress'

/** How the application reaches the network; each change counts at once. */
export function ProxySettings() {
  const { t } = useTranslation()
  const [mode] = useSetting('app.proxy.mode')
  const modes = ['system', 'none', 'custom'] as const
  return (
    <SettingGroup title={t('settings.system.network')}>
      <SettingSelect
        preference="app.proxy.mode"
        label={t('settings.proxy.mode.title')}
        options={modes.map((value) => ({ value, label: t(`settings.proxy.mode.${value}`) }))}
      />
      {mode === 'custom' && (
        // The address may hold a password, so it is read only now.
        <Suspense>
          <SettingText
            preference="app.proxy.url"
            label={t('settings.proxy.url')}
            complete={completeProxyUrl}
            check={(text) => (text && !isValidProxyUrl(text) ? t('settings.proxy.url_invalid') : undefined)}
            input={{ placeholder: 'http://127.0.0.1:8080', spellCheck: false }}
          />
          <SettingText
            preference="app.proxy.bypass_rules"
            label={t('settings.proxy.bypass')}
            input={{ placeholder: 'localhost,127.0.0.1,::1', spellCheck: false }}
          />
        </Suspense>
      )}
    </SettingGroup>
  )
}

function completeProxyUrl(typed: string): string {
  const text = toPlainAddress(typed)
  return /^[^\s/]+:\d+$/.test(text) ? `http://${text}` : text
}

/** The kinds of proxies that are spoken; those for SOCKS have no usual port. */
const isValidProxyUrl = (text: string): boolean =>
  URL.canParse(text.trim()) && /^(?:https?:\/\/.|socks[45]?:\/\/.+:\d)/i.test(text.trim())
