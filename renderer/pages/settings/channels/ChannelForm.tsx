import {
  type AgentChannel,
  chatPlatforms,
  signsInByCode,
  type UpdateAgentChannel,
} from '@shared/data/channel'
import { useTranslation } from 'react-i18next'

import { SettingChoice, SettingInput } from '@renderer/components/settings'
import { useAgents } from '@renderer/hooks/agents'
import { useChannels } from '@renderer/hooks/channels'
import { useQuery } from '@renderer/hooks/dataApi'

import { ChannelPermissionMode } from './ChannelPermissionMode'
import { ChannelSignInCode } from './ChannelSignInCode'
import { platformForms } from './platforms'

export interface ChannelFormProps {
  channel: AgentChannel
  /** Stores the named members alone; false when that failed. */
  onChange: (changes: UpdateAgentChannel) => Promise<boolean>
}

/** All that can be set of a channel. Each field is stored when it is left, and the bot follows at once. */
export function ChannelForm({ channel: listed, autoFocus }: { channel: AgentChannel; autoFocus: boolean }) {
  const { t } = useTranslation()
  const { agents } = useAgents()
  const { updateChannel } = useChannels()
  // Lists show no keys.
  const { data: channel = listed } = useQuery('/agent-channels/:channelId', {
    params: { channelId: listed.id },
  })
  const { type } = channel
  const { credentials, allowList, extras = [] } = platformForms[type]
  const { chats, secrets = [] } = chatPlatforms[type]
  const config = channel.config as Record<string, string | string[] | undefined>
  const onChange = async (changes: UpdateAgentChannel) => (await updateChannel(channel.id, changes)) !== null
  const hint = [allowList.hintKey, ...(allowList.moreHintKeys ?? [])].map((key) => t(key)).join(' ')
  return (
    <>
      {signsInByCode(type) && <ChannelSignInCode channelId={channel.id} type={type} onChange={onChange} />}
      {extras.map((Extra, index) => (
        <Extra key={index} channel={channel} onChange={onChange} />
      ))}
      <SettingInput
        label={t('common.name')}
        value={channel.name}
        input={{ autoFocus }}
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
      {credentials.map(({ key, labelKey, placeholderKey, helpKey }) => (
        <SettingInput
          key={key}
          label={t(labelKey)}
          help={helpKey && t(helpKey)}
          value={(config[key] ?? '') as string}
          input={{
            type: secrets.includes(key) ? 'password' : 'text',
            placeholder: t(placeholderKey),
            spellCheck: false,
            autoComplete: 'off',
            className: 'font-mono',
          }}
          onStore={(text) => onChange({ config: { [key]: text } })}
        />
      ))}
      <SettingInput
        label={t(allowList.labelKey)}
        help={hint}
        value={((config[chats] ?? []) as string[]).join(', ')}
        input={{ placeholder: t(allowList.placeholderKey), spellCheck: false, autoComplete: 'off' }}
        onStore={(text) => onChange({ config: { [chats]: parseIds(text) } })}
      />
      <ChannelPermissionMode channel={channel} onChange={onChange} />
    </>
  )
}

/** However they are separated. */
const parseIds = (text: string): string[] => [...new Set(text.split(/[\s,;，；、]+/).filter(Boolean))]
