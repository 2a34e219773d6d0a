import type { Provider } from '@shared/data/provider'
import { CircleCheckIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'
import { useProviderAuthConfig } from '@renderer/hooks/providers'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { labelled } from '@renderer/i18n/formats'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

interface LoginOauthProps {
  provider: Provider
  /** Where its texts are. */
  i18nNs: 'codex' | 'copilot' | 'grok_cli'
  showAccountId?: boolean
  /** Its models can be fetched. */
  onSignedIn: () => void
}

export const LoginOauthPanel = (props: LoginOauthProps) => (
  <SettingGroup>
    <LoginOauthRow {...props} />
  </SettingGroup>
)

/** For providers that people sign in to in their browser, in place of a key. */
export function LoginOauthRow({ provider, i18nNs, showAccountId, onSignedIn }: LoginOauthProps) {
  const { t } = useTranslation()
  const providerId = provider.id
  const { data: registration } = useIpcQuery('oauth.get_registration', { providerId }, { freshFor: Infinity })
  const { data: auth } = useProviderAuthConfig(providerId)
  const [isWaiting, setIsWaiting] = useState(false)
  const [userCode, setUserCode] = useState<string>()
  useIpcOn('oauth.user_code', (event) => event.providerId === providerId && setUserCode(event.userCode))

  const tell = (error: unknown) => tellFailure(error, `settings.provider.${i18nNs}.login_failed`)
  const signIn = async () => {
    setIsWaiting(true)
    setUserCode(undefined)
    try {
      // One may still wait that was begun before this page was left.
      await ipcApi.request('oauth.cancel_sign_in', { providerId })
      if (await ipcApi.request('oauth.sign_in', { providerId })) onSignedIn()
    } catch (error) {
      tell(error)
    } finally {
      setIsWaiting(false)
    }
  }

  if (auth?.type === 'oauth') {
    const { accountId } = auth
    return (
      <SettingRow
        label={<SignedIn>{t(`settings.provider.${i18nNs}.signed_in`)}</SignedIn>}
        help={showAccountId && accountId && labelled(t('settings.provider.codex.account_id'), accountId)}
      >
        <Button
          variant="outline"
          size="sm"
          onClick={() => void ipcApi.request('oauth.logout', { providerId }).catch(tell)}
        >
          {t(`settings.provider.${i18nNs}.logout`)}
        </Button>
      </SettingRow>
    )
  }
  const description = t(`settings.provider.${i18nNs}.description`)
  if (registration === null)
    return <SettingRow label={description} help={t('settings.provider.oauth.unavailable')} />
  if (!isWaiting)
    return (
      <SettingRow label={description}>
        <Button size="sm" disabled={!registration} onClick={() => void signIn()}>
          {t(`settings.provider.${i18nNs}.login`)}
        </Button>
      </SettingRow>
    )
  return (
    <SettingRow
      label={description}
      help={t(`settings.provider.oauth.${userCode ? 'enter_code' : 'waiting'}`)}
    >
      {userCode && <code className="text-base font-medium tracking-wide select-all">{userCode}</code>}
      <Button
        variant="outline"
        size="sm"
        onClick={() => void ipcApi.request('oauth.cancel_sign_in', { providerId })}
      >
        {t('common.cancel')}
      </Button>
    </SettingRow>
  )
}

export const SignedIn = ({ children }: { children: string }) => (
  <span className="flex items-center gap-1.5">
    <CircleCheckIcon size={15} aria-hidden className="text-success" />
    {children}
  </span>
)
