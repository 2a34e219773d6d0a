import { FeishuDomainSchema } from '@shared/data/channel'
import { useTranslation } from 'react-i18next'

import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '@renderer/components/kit'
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
        <Select value={domain} onValueChange={(chosen) => void onChange({ config: { domain: chosen } })}>
          <SelectTrigger {...field} size="sm" className="w-64 max-w-full">
            <SelectValue />
          </SelectTrigger>
          <SelectContent align="end">
            {FeishuDomainSchema.options.map((option) => (
              <SelectItem key={option} value={option}>
                {t(LABELS[option])}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
    </SettingRow>
  )
}
