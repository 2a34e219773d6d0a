import { FeishuDomainSchema } from '@shared/data/channel'
import { useTranslation } from 'react-i18next'

import { OptionSelect } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'

import type { ChannelFormProps } from './ChannelForm'

const LABELS = {
  feishu: 'agent.channels.feishu.domainFeishu',
  lark: 'agent.channels.feishu.domainLark',
} as const

/** The two know nothing of each other's companies. */
export function FeishuDomainSelector({ channel: { config }, onChange }: ChannelFormProps) {
  const { t } = useTranslation()
  const domain = (config.type === 'feishu' && config.domain) || 'feishu'
  return (
    <SettingRow data-ui="settings.feishu-domain-selector" label={t('agent.channels.feishu.domain')}>
      {(field) => (
        <OptionSelect
          {...field}
          size="sm"
          className="w-64 max-w-full"
          align="end"
          value={domain}
          options={FeishuDomainSchema.options.map((option) => ({ value: option, label: t(LABELS[option]) }))}
          onValueChange={(chosen) => void onChange({ config: { domain: chosen } })}
        />
      )}
    </SettingRow>
  )
}
