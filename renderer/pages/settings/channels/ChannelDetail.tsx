import type { ChannelType } from '@shared/data/channel'
import { PlusIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Button, EmptyState, onFirstClick } from '@renderer/components/kit'
import { SettingsContentColumn } from '@renderer/components/settings'
import { useAgents } from '@renderer/hooks/agents'
import { useChannels } from '@renderer/hooks/channels'

import { ChannelCard } from './ChannelCard'
import { platformForms } from './platforms'
import { useChannelStatuses } from './useChannelStatuses'

/** The channels of one platform. */
export function ChannelDetail({ type }: { type: ChannelType }) {
  const { titleKey, credentials } = platformForms[type]
  const { t } = useTranslation()
  const { agents } = useAgents()
  const { channels, isLoading, error, refetch, createChannel } = useChannels(type)
  const statuses = useChannelStatuses()
  /** The one whose fields are shown. */
  const [openId, setOpenId] = useState<string>()
  const [newId, setNewId] = useState<string>()

  const add = async () => {
    const name = t(titleKey)
    const config = Object.fromEntries(credentials.map(({ key }) => [key, '']))
    const created = await createChannel({ type, name, config, agentId: agents[0]?.id ?? null })
    if (!created) return
    setOpenId(created.id)
    setNewId(created.id)
  }
  return (
    <SettingsContentColumn
      title={t(titleKey)}
      actions={
        <Button
          size="sm"
          variant="outline"
          disabled={agents.length === 0}
          onClick={onFirstClick(() => void add())}
        >
          <PlusIcon aria-hidden />
          {t('agent.channels.add')}
        </Button>
      }
    >
      {error && channels.length === 0 ? (
        <ReadFailure error={error} onRetry={refetch} />
      ) : (
        channels.map((channel) => (
          <ChannelCard
            key={channel.id}
            channel={channel}
            status={statuses.get(channel.id)}
            isOpen={channel.id === openId}
            isNew={channel.id === newId}
            onOpenChange={(isOpen) => {
              setOpenId(isOpen ? channel.id : undefined)
              setNewId(undefined)
            }}
          />
        ))
      )}
      {!isLoading && !error && channels.length === 0 && (
        <EmptyState compact title={t('agent.channels.empty')} description={t('agent.channels.empty_help')} />
      )}
    </SettingsContentColumn>
  )
}
