import type { Agent } from '@shared/data/agent'
import { MessageCircleIcon, PencilIcon, PlusIcon, Trash2Icon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useAgentMutations, useAgents } from '@renderer/hooks/agents'
import { useModels } from '@renderer/hooks/models'

import { Button, EmojiAvatar, EmptyState, NoResults } from '../../../kit'
import { createAction, normalizeAvailability, type ResolvedAction } from '../../../action-menus'
import { AgentCreateWizard, openResourceEditDialog } from '../../dialogs'
import { matches } from '../matches'
import type { ResourceCatalogViewProps } from '../ResourceCatalogView'
import { ResourceCard } from '../ResourceCard'
import { ResourceGrid } from '../ResourceGrid'

export function AgentCatalog({ onOpenConversation, ...frame }: ResourceCatalogViewProps) {
  const { t } = useTranslation()
  const { agents, isLoading, error, refetch } = useAgents()
  const { models } = useModels()
  const [search, setSearch] = useState('')
  const [isCreating, setIsCreating] = useState(false)
  const getActions = useAgentActions(onOpenConversation)
  const createLabel = t('library.type.agent')
  const shown = agents.filter(({ name, description }) => matches(search, name, description))
  return (
    <>
      <ResourceGrid
        {...frame}
        isLoading={isLoading}
        error={agents.length ? undefined : error}
        onRetry={refetch}
        search={search}
        onSearch={setSearch}
        actions={
          <Button variant="outline" size="sm" onClick={() => setIsCreating(true)}>
            <PlusIcon aria-hidden />
            {createLabel}
          </Button>
        }
        empty={
          agents.length ? (
            <EmptyState preset="no-result" title={<NoResults />} />
          ) : (
            <EmptyState
              preset="no-resource"
              title={t('library.agent_catalog.empty')}
              description={t('library.agent_catalog.empty_help')}
              actionLabel={createLabel}
              onAction={() => setIsCreating(true)}
            />
          )
        }
      >
        {shown.map((agent) => (
          <ResourceCard
            key={agent.id}
            icon={<EmojiAvatar size={36}>{agent.configuration?.avatar || '🤖'}</EmojiAvatar>}
            name={agent.name}
            description={agent.description}
            footer={models.find(({ id }) => id === agent.model)?.name}
            onOpen={() => openResourceEditDialog({ kind: 'agent', id: agent.id })}
            getActions={() => getActions(agent)}
          />
        ))}
      </ResourceGrid>
      <AgentCreateWizard open={isCreating} onOpenChange={setIsCreating} onCreated={() => {}} />
    </>
  )
}

function useAgentActions(onOpenConversation: ResourceCatalogViewProps['onOpenConversation']) {
  const { t } = useTranslation()
  const { deleteAgent } = useAgentMutations()
  return ({ id, name, configuration }: Agent): ResolvedAction[] => [
    ...(onOpenConversation
      ? [
          createAction({
            id: 'open',
            label: t('agent.session.new'),
            icon: <MessageCircleIcon aria-hidden />,
            run: () => onOpenConversation(id),
          }),
        ]
      : []),
    createAction({
      id: 'edit',
      label: t('common.edit'),
      icon: <PencilIcon aria-hidden />,
      run: () => openResourceEditDialog({ kind: 'agent', id }),
    }),
    createAction({
      id: 'delete',
      // The one that explains the application stays.
      availability: normalizeAvailability(configuration?.builtin_role !== 'assistant'),
      label: t('common.delete'),
      icon: <Trash2Icon aria-hidden />,
      group: 'danger',
      danger: true,
      confirm: {
        title: t('library.delete.agent.title', { name }),
        description: t('library.delete.agent.content'),
        confirmText: t('common.delete'),
        destructive: true,
      },
      run: () => deleteAgent(id),
    }),
  ]
}
