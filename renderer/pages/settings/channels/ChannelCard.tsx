import type { AgentChannel } from '@shared/data/channel'
import type { ChannelStatus } from '@shared/ipc/channels'
import { ChevronDownIcon, ScrollTextIcon, Trash2Icon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, IconButton, IndicatorLight, popup, Switch } from '@renderer/components/kit'
import { SettingGroup } from '@renderer/components/settings'
import { useAgents } from '@renderer/hooks/agents'
import { useChannels } from '@renderer/hooks/channels'
import { labelled } from '@renderer/i18n/formats'

import { ChannelForm } from './ChannelForm'
import { ChannelLogModal } from './ChannelLogModal'
import { getChannelSummary } from './channelSummary'
import { platformForms } from './platforms'

interface ChannelCardProps {
  /** With its secrets masked. */
  channel: AgentChannel
  status: ChannelStatus | undefined
  isOpen: boolean
  /** The keyboard goes on in its fields. */
  isNew: boolean
  onOpenChange: (isOpen: boolean) => void
}

/** One bot: how it is doing, its switch, and behind its name all that can be set. */
export function ChannelCard({ channel, status, isOpen, isNew, onOpenChange }: ChannelCardProps) {
  const { t } = useTranslation()
  const { updateChannel, deleteChannel } = useChannels()
  const [areLogsShown, setAreLogsShown] = useState(false)
  const { id, name, isActive, agentId } = channel
  const isConnected = isActive && status?.connected
  // A new one has nothing yet to connect with.
  const config = channel.config as Record<string, unknown>
  const { credentials } = platformForms[channel.type]
  const isBegun = credentials.length === 0 || credentials.some(({ key }) => config[key])
  const isFailing = isActive && !isConnected && isBegun
  const { agents } = useAgents()
  const isSilent = agents.some((agent) => agent.id === agentId && !agent.model)
  const fault =
    (!agentId && t('agent.channels.no_agent')) ||
    (isFailing && status?.error) ||
    (isSilent && t('agent.channels.no_model'))

  const remove = async () => {
    const isSure = await popup.confirmDeletion({
      title: t('agent.channels.delete_title', { name }),
      content: t('agent.channels.delete_content'),
    })
    if (isSure) await deleteChannel(id)
  }
  return (
    <SettingGroup aria-label={name}>
      <div className="flex min-h-14 items-center gap-1 px-4 py-2">
        <button
          type="button"
          aria-expanded={isOpen}
          className="flex min-w-0 flex-1 items-center gap-3 text-left"
          onClick={() => onOpenChange(!isOpen)}
        >
          <IndicatorLight
            color={isConnected ? 'green' : 'var(--muted-foreground)'}
            animation={false}
            shadow={false}
          />
          <span className="min-w-0 flex-1">
            <span className="block truncate text-sm">{name}</span>
            <span className="block text-xs text-pretty text-muted-foreground">
              {[
                t(`agent.channels.${isConnected ? 'connected' : 'not_connected'}`),
                getChannelSummary(channel),
              ]
                .filter(Boolean)
                .join(' · ')}
            </span>
            {fault && <span className="block text-xs text-pretty text-destructive">{fault}</span>}
          </span>
          <ChevronDownIcon
            size={16}
            aria-hidden
            className={cn('mr-1 shrink-0 text-muted-foreground transition-transform', isOpen && 'rotate-180')}
          />
        </button>
        <IconButton label={labelled(t('agent.channels.logs'), name)} onClick={() => setAreLogsShown(true)}>
          <ScrollTextIcon aria-hidden />
        </IconButton>
        <IconButton label={labelled(t('common.delete'), name)} onClick={() => void remove()}>
          <Trash2Icon aria-hidden />
        </IconButton>
        <Switch
          size="sm"
          aria-label={labelled(t('common.enabled'), name)}
          checked={isActive}
          onCheckedChange={(isOn) => void updateChannel(id, { isActive: isOn })}
        />
      </div>
      {isOpen && <ChannelForm channel={channel} autoFocus={isNew} />}
      <ChannelLogModal
        open={areLogsShown}
        channelId={id}
        channelName={name}
        onClose={() => setAreLogsShown(false)}
      />
    </SettingGroup>
  )
}
