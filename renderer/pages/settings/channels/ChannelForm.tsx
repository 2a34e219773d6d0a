import type { AgentChannel, UpdateAgentChannel } from '@shared/data/channel'
import { useTranslation } from 'react-i18next'

import { SettingChoice, SettingInput } from '@renderer/components/settings'
import { useAgents } from '@renderer/hooks/agents'
import { useChannels } from '@renderer/hooks/channels'
import { useQuery } from '@renderer/hooks/dataApi'

import { ChannelPermissionMode } from './ChannelPermissionMode'
import type { Platform } from './platforms'

export interface ChannelFormProps {
  channel: AgentChannel
  /** Stores the named members alone; false when that failed. */
  onChange: (changes: UpdateAgentChannel) => Promise<boolean>
}

/** All that can be set of a channel. Each field is stored when it is left, and the bot follows at once. */
export function ChannelForm({ channel: listed, platform }: { channel: AgentChannel; platform: Platform }) {
  const { t } = useTranslation()
  const { agents } = useAgents()
  const { updateChannel } = useChannels()
  // Lists show no keys.
  const { data: channel = listed } = useQuery('/agent-channels/:channelId', {
    params: { channelId: listed.id },
  })
  const { credentials, allowList, extras = [] } = platform
  const config = channel.config as Record<string, string | string[] | undefined>
  const onChange = async (changes: UpdateAgentChannel) => (await updateChannel(channel.id, changes)) !== null
  const hint = [allowList.hint, ...(allowList.moreHints ?? [])].map((key) => t(key)).join(' ')
  return (
    <>
      {extras.map((Extra, index) => (
        <Extra key={index} channel={channel} onChange={onChange} />
      ))}
      <SettingInput
        label={t('common.name')}
        value={channel.name}
        check={(name) => (name ? undefined : t('agent.channels.name_missing'))}
        onStore={(name) => onChange({ name })}
      />
      <SettingChoice
        label={t('common.agent')}
        fieldClassName="w-64 max-w-full"
        value={channel.agentId}
        placeholder={t('agent.channels.no_agent')}
        options={agents.map(({ id, name }) => ({ value: id, label: name }))}
        onChange={(agentId) => onChange({ agentId })}
      />
      {credentials.map(({ key, label, placeholder, isSecret, help }) => (
        <SettingInput
          key={key}
          label={t(label)}
          help={help && t(help)}
          value={(config[key] ?? '') as string}
          input={{
            type: isSecret ? 'password' : 'text',
            placeholder: t(placeholder),
            spellCheck: false,
            autoComplete: 'off',
            className: 'font-mono',
          }}
          onStore={(text) => onChange({ config: { [key]: text } })}
        />
      ))}
      <SettingInput
        label={t(allowList.label)}
        help={hint}
        value={((config[allowList.key] ?? []) as string[]).join(', ')}
        input={{ placeholder: t(allowList.placeholder), spellCheck: false, autoComplete: 'off' }}
        onStore={(text) => onChange({ config: { [allowList.key]: parseIds(text) } })}
      />
      <ChannelPermissionMode channel={channel} onChange={onChange} />
    </>
  )
}

/** However they are separated. */
const parseIds = (text: string): string[] => [...new Set(text.split(/[\s,;，；、]+/).filter(Boolean))]
