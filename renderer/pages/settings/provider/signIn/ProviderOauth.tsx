import type { Provider } from '@shared/data/provider'
import { getProviderLabelKey } from '@shared/data/provider/labels'
import type { ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, toast } from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'
import { useMutation } from '@renderer/hooks/dataApi'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { tellFailure } from '@renderer/services/tellFailure'

import { API_KEY_OAUTH_LAUNCHERS, openAccountPage } from './apiKeySignIns'

interface ProviderOauthProps {
  provider: Provider
  /** A key has come: the models that it opens can be fetched. */
  onKeyAdded: () => void
}

/** For services with a page that signs people in and gives them a key, and others for their account. */
export function ProviderOauth({ provider, onKeyAdded }: ProviderOauthProps) {
  const { t, i18n } = useTranslation()
  const providerId = provider.id
  const query = { providerId, language: i18n.language }
  const { data: pages } = useIpcQuery('oauth.get_account_pages', query, { freshFor: Infinity })
  const { trigger: addKey } = useMutation('POST', '/providers/:providerId/api-keys', {
    refresh: ['/providers', `/providers/${providerId}`, `/providers/${providerId}/*`],
  })
  if (!pages) return null
  const { signIn, charge, bills } = pages
  return (
    <SettingGroup>
      <SettingRow label={t('settings.provider.oauth.account')}>
        <div className="flex flex-wrap items-center gap-2">
          {charge && (
            <Button
              variant="ghost"
              size="sm"
              onClick={() => openAccountPage(charge, providerId === 'aihubmix' ? [720, 900] : undefined)}
            >
              {t('settings.provider.oauth.charge')}
            </Button>
          )}
          {bills && (
            <Button variant="ghost" size="sm" onClick={() => openAccountPage(bills)}>
              {t('settings.provider.oauth.bills')}
            </Button>
          )}
          {signIn && (
            <OauthButton
              provider={provider}
              page={signIn}
              onSuccess={async (key) => {
                await addKey({ params: { providerId }, body: { key: key.trim() } })
                onKeyAdded()
              }}
            />
          )}
        </div>
      </SettingRow>
    </SettingGroup>
  )
}

interface OauthButtonProps extends ComponentProps<typeof Button> {
  provider: Provider
  /** Where people sign in. */
  page: string
  onSuccess: (key: string) => Promise<void>
}

function OauthButton({ provider, page, onSuccess, ...button }: OauthButtonProps) {
  const { t } = useTranslation()
  const fail = (error: unknown) =>
    tellFailure(error, 'settings.provider.oauth.error', 'The sign-in failed', { providerId: provider.id })
  const setKey = (key: string) => {
    if (key.trim()) onSuccess(key).then(() => toast.success(t('auth.get_key_success')), fail)
  }
  return (
    <Button
      size="sm"
      className="rounded-full"
      {...button}
      onClick={() => void API_KEY_OAUTH_LAUNCHERS[provider.id]?.(page, setKey).catch(fail)}
    >
      {t('settings.provider.oauth.button', { provider: t(getProviderLabelKey(provider.id)) })}
    </Button>
  )
}
