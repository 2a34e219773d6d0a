import { FeishuDomainSchema } from '@shared/data/channel'
import { useTranslation } from 'react-i18next'

import { SettingChoice } from '@renderer/components/settings'

import type { ChannelFormProps } from './ChannelForm'
import { FEISHU_DOMAINS } from './feishuDomains'

/** The two know nothing of each other's companies. */
export function FeishuDomainSelector({ channel: { config }, onChange }: ChannelFormProps) {
  const { t } = useTranslation()
  const domain = (config.type === 'feishu' && config.domain) || 'feishu'
  return (
    <SettingChoice
      data-ui="settings.feishu-domain-selector"
      label={t('agent.channels.feishu.domain')}
      fieldClassName="w-64 max-w-full"
      value={domain}
      options={FeishuDomainSchema.options.map((option) => ({
        value: option,
        label: t(FEISHU_DOMAINS[option]),
      }))}
      onChange={(chosen) => onChange({ config: { domain: chosen } })}
    />
  )
}
