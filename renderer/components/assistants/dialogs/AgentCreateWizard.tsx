import type { Agent } from '@shared/data/agent'
import { lazy, Suspense } from 'react'
import { useTranslation } from 'react-i18next'

import { useAgentMutations } from '@renderer/hooks/agents'
import { isAgentModel } from '@renderer/hooks/models'
import { usePreference } from '@renderer/hooks/usePreference'

import { SkillField } from './fields/SkillField'

const ResourceCreateWizard = lazy(async () => ({
  default: (await import('./ResourceCreateWizard')).ResourceCreateWizard,
}))

interface AgentCreateWizardProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  onCreated: (agent: Agent) => void
}

/** Makes a new agent. */
export function AgentCreateWizard({ open, onOpenChange, onCreated }: AgentCreateWizardProps) {
  const { t } = useTranslation()
  const { createAgent } = useAgentMutations()
  const [defaultModelId] = usePreference('chat.default_model_id')
  if (!open) return null
  return (
    <Suspense>
      <ResourceCreateWizard
        kind="agent"
        open
        onOpenChange={onOpenChange}
        modelFilter={isAgentModel}
        initialModelId={defaultModelId}
        extraSteps={[
          {
            id: 'skills',
            label: t('library.config.tabs.skills'),
            render: ({ values, change }) => (
              <div className="rounded-xl border bg-card">
                <SkillField value={values.skillIds} onChange={(skillIds) => change({ skillIds })} />
              </div>
            ),
          },
        ]}
        onSubmit={async ({ avatar, name, description, modelId, prompt, knowledgeBaseIds, skillIds }) => {
          const agent = await createAgent({
            type: 'claude-code',
            name: name.trim(),
            description,
            model: modelId,
            instructions: prompt,
            knowledgeBaseIds,
            skillIds,
            configuration: { avatar },
          })
          onOpenChange(false)
          onCreated(agent)
        }}
      />
    </Suspense>
  )
}
