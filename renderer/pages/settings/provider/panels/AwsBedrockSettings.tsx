import type { AuthConfig } from '@shared/data/provider'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Input, SegmentedControl } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { useProviderAuthConfig } from '@renderer/hooks/providers'

import { ApiKeys } from '../connection/ApiKeys'
import { keepTyped } from './keepTyped'
import { useSaveProvider } from './useSaveProvider'

interface Drafts {
  region: string
  accessKeyId: string
  secretAccessKey: string
}

const toDrafts = (config: AuthConfig | null | undefined): Drafts => ({
  region: config && 'region' in config ? config.region : '',
  accessKeyId: (config?.type === 'iam-aws' && config.accessKeyId) || '',
  secretAccessKey: (config?.type === 'iam-aws' && config.secretAccessKey) || '',
})

/** Amazon's models are reached with a pair of access keys, or with API keys of a region. */
export function AwsBedrockSettings({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const { provider, save } = useSaveProvider(providerId)
  const { data: config } = useProviderAuthConfig(providerId)
  const [drafts, setDrafts] = useState({ config, ...toDrafts(config) })
  const [isRegionMissing, setIsRegionMissing] = useState(false)
  if (drafts.config !== config)
    setDrafts({ config, ...keepTyped(drafts, toDrafts(drafts.config), toDrafts(config)) })
  const type = config?.type === 'iam-aws' ? 'iam-aws' : 'api-key-aws'
  const region = drafts.region.trim()
  const { accessKeyId, secretAccessKey } = drafts

  const store = async (what: string, authConfig: AuthConfig) => {
    if (await save(what, { authConfig })) return
    setDrafts((now) => ({ ...now, ...keepTyped(now, drafts, toDrafts(now.config)) }))
  }
  const ensureRegionProvided = () => {
    setIsRegionMissing(!region)
    return Boolean(region)
  }
  const changeType = (next: string) => {
    if (!ensureRegionProvided()) return
    // A change of the type takes no access keys along.
    void save('update AWS Bedrock auth type', {
      authConfig: next === 'iam-aws' ? { type: 'iam-aws', region } : { type: 'api-key-aws', region },
    })
  }
  const commit = () => {
    const stored = toDrafts(config)
    const isChanged = (Object.keys(stored) as (keyof Drafts)[]).some((name) => stored[name] !== drafts[name])
    if (!isChanged) return
    if (type === 'api-key-aws') {
      setIsRegionMissing(false)
      void store('save AWS Bedrock api-key region', { type, region })
    } else if (ensureRegionProvided()) {
      void store('save AWS Bedrock IAM config', { type, region, accessKeyId, secretAccessKey })
    }
  }
  const input = (name: keyof Drafts) => ({
    value: drafts[name],
    spellCheck: false,
    autoComplete: 'off',
    className: 'h-8 w-72 max-w-full text-sm',
    onChange: ({ target }: React.ChangeEvent<HTMLInputElement>) =>
      setDrafts({ ...drafts, [name]: target.value }),
    onBlur: commit,
  })

  return (
    <>
      <SettingRow label={t('settings.provider.aws_bedrock.auth_type')}>
        <SegmentedControl
          size="sm"
          value={type}
          options={[
            { value: 'iam-aws', label: t('settings.provider.aws_bedrock.auth_iam') },
            { value: 'api-key-aws', label: t('settings.provider.aws_bedrock.auth_api_key') },
          ]}
          onValueChange={changeType}
        />
      </SettingRow>
      <SettingRow
        label={t('settings.provider.aws_bedrock.region')}
        error={isRegionMissing && t('settings.provider.aws_bedrock.region_required')}
      >
        {(field) => (
          <Input {...field} {...input('region')} placeholder="us-east-1" aria-invalid={isRegionMissing} />
        )}
      </SettingRow>
      {type === 'iam-aws' ? (
        <>
          <SettingRow label={t('settings.provider.aws_bedrock.access_key_id')}>
            {(field) => <Input {...field} {...input('accessKeyId')} />}
          </SettingRow>
          <SettingRow label={t('settings.provider.aws_bedrock.secret_access_key')}>
            {(field) => <Input {...field} {...input('secretAccessKey')} type="password" />}
          </SettingRow>
        </>
      ) : (
        provider && <ApiKeys provider={provider} onKeyAdded={() => {}} />
      )}
    </>
  )
}
