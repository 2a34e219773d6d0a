import { PencilIcon, PlusIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useAgents } from '@renderer/hooks/agents'
import { usePins } from '@renderer/hooks/pins'

import { renderAgentEntityIcon } from '../../entity-icon'
import { AgentCreateWizard } from '../dialogs/AgentCreateWizard'
import { openResourceEditDialog } from '../dialogs/editTarget'
import type { EntitySelectorProps } from './AssistantSelector'
import { ResourceSelector } from './ResourceSelector'
import { pinnedFirst, ResourceRowActions } from './rows'

/** Chooses an agent, or makes one and chooses that. */
export function AgentSelector({
  value,
  onChange,
  extraItems = [],
  canCreate = true,
  ...frame
}: EntitySelectorProps) {
  const { t } = useTranslation()
  const [isCreating, setIsCreating] = useState(false)
  const { agents, isLoading } = useAgents()
  const { pinnedIds, togglePinSoon } = usePins('agent')
  const options = pinnedFirst(agents, pinnedIds).map((agent) => ({
    id: agent.id,
    name: agent.name,
    icon: renderAgentEntityIcon('emoji', agent),
  }))
  const edit = (id: string) => openResourceEditDialog({ kind: 'agent', id })
  const isListed = (id: string | null | undefined) => agents.some((agent) => agent.id === id)
  return (
    <>
      <ResourceSelector
        {...frame}
        label={t('common.agent')}
        options={[...extraItems, ...options]}
        value={value}
        isLoading={isLoading}
        onSelect={onChange}
        renderActions={({ id }, close) =>
          isListed(id) && (
            <ResourceRowActions
              isPinned={pinnedIds.includes(id)}
              onTogglePin={() => togglePinSoon(id)}
              onEdit={
                canCreate
                  ? () => {
                      close()
                      edit(id)
                    }
                  : undefined
              }
            />
          )
        }
        bottomActions={
          canCreate
            ? [
                ...(isListed(value)
                  ? [
                      {
                        icon: <PencilIcon aria-hidden />,
                        label: t('agent.edit.title'),
                        onClick: () => edit(value!),
                      },
                    ]
                  : []),
                {
                  icon: <PlusIcon aria-hidden />,
                  label: t('library.type.agent'),
                  onClick: () => setIsCreating(true),
                },
              ]
            : []
        }
      />
      <AgentCreateWizard
        open={isCreating}
        onOpenChange={setIsCreating}
        onCreated={({ id }) => onChange(id)}
      />
    </>
  )
}
