import type { Agent, UpdateAgent } from '@shared/data/agent'
import type { Skill } from '@shared/data/skill'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useAgentMutations } from '@renderer/hooks/agents'

import { TextareaInput } from '../../../kit'
import { SettingGroup, SettingRow } from '../../../settings'
import { AutoSaver } from '@renderer/hooks/AutoSaver'
import { AgentToolsField } from '../fields/AgentToolsField'
import { KnowledgeBaseField } from '../fields/KnowledgeBaseField'
import { McpServerCatalogGrid } from '../fields/McpServerCatalogGrid'
import { PromptField } from '../fields/PromptField'
import { SkillField } from '../fields/SkillField'
import { EditSections, ResourceEditDialog } from '../ResourceEditDialog'
import { useAutoSaver } from '@renderer/hooks/useAutoSaver'
import { tellFailure } from '@renderer/services/tellFailure'
import { AgentBasicFields } from './AgentBasicFields'
import { type AgentValues, diffAgent, valuesOfAgent } from './agentValues'

interface AgentEditDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  /** Both absent while they are read. */
  agent: Agent | undefined
  skills: readonly Skill[] | undefined
  initialTab?: string
}

/** Edits an agent. There is no button that saves: every change is stored by itself. */
export function AgentEditDialog({ agent, skills, initialTab, ...dialog }: AgentEditDialogProps) {
  const { t } = useTranslation()
  return (
    <ResourceEditDialog {...dialog} title={t('agent.edit.title')}>
      {agent && skills && (
        <AgentEditor key={agent.id} agent={agent} skills={skills} initialTab={initialTab} />
      )}
    </ResourceEditDialog>
  )
}

interface AgentEditorProps {
  agent: Agent
  skills: readonly Skill[]
  initialTab?: string
}

function AgentEditor({ agent, skills, initialTab }: AgentEditorProps) {
  const { t } = useTranslation()
  const { updateAgent } = useAgentMutations()
  // Somebody may have closed the dialog already.
  const onError = (failure: unknown) =>
    tellFailure(failure, 'library.config.save_failed', 'Failed to auto-save agent edit dialog', {
      id: agent.id,
    })
  const [saver] = useState(() => createAgentSaver({ agent, skills, updateAgent, onError }))
  const { values, error } = useAutoSaver(saver)
  return (
    <EditSections
      initialTab={initialTab}
      error={error !== undefined && t('library.config.save_failed')}
      sections={[
        {
          id: 'basic',
          label: t('library.config.tabs.basic'),
          content: <AgentBasicFields values={values} change={saver.change} />,
        },
        {
          id: 'prompt',
          label: t('library.config.agent.field.instructions.label'),
          content: (
            <PromptField
              kind="agent"
              value={values.instructions}
              name={values.name}
              className="h-full"
              onChange={(instructions) => saver.change({ instructions })}
            />
          ),
        },
        {
          id: 'skills',
          label: t('library.config.tabs.skills'),
          content: (
            <SettingGroup>
              <SkillField value={values.skillIds} onChange={(skillIds) => saver.change({ skillIds })} />
            </SettingGroup>
          ),
        },
        {
          id: 'knowledge',
          label: t('library.config.tabs.knowledge'),
          content: (
            <SettingGroup>
              <KnowledgeBaseField
                value={values.knowledgeBaseIds}
                onChange={(knowledgeBaseIds) => saver.change({ knowledgeBaseIds })}
              />
            </SettingGroup>
          ),
        },
        {
          id: 'tools',
          label: t('library.config.tabs.tools'),
          content: (
            <div className="flex flex-col gap-6">
              <SettingGroup title={t('library.config.tools.added')}>
                <McpServerCatalogGrid enabledIds={values.mcps} onChange={(mcps) => saver.change({ mcps })} />
              </SettingGroup>
              <SettingGroup title={t('library.config.tools.single')}>
                <AgentToolsField
                  disabledTools={values.disabledTools}
                  mcps={values.mcps}
                  onChange={(disabledTools) => saver.change({ disabledTools })}
                />
              </SettingGroup>
            </div>
          ),
        },
        {
          id: 'advanced',
          label: t('library.config.tabs.advanced'),
          content: (
            <SettingGroup data-ui="resource-catalog.agent-advanced-fields">
              <SettingRow
                label={t('library.config.agent.field.env_vars.label')}
                help={t('library.config.agent.field.env_vars.help')}
              >
                {(field) => (
                  <TextareaInput
                    {...field}
                    rows={5}
                    value={values.envVars}
                    placeholder={t('library.config.agent.field.env_vars.placeholder')}
                    className="w-72 max-w-full font-mono"
                    onValueChange={(envVars) => saver.change({ envVars })}
                  />
                )}
              </SettingRow>
            </SettingGroup>
          ),
        },
      ]}
    />
  )
}

interface AgentSaverOptions extends Pick<AgentEditorProps, 'agent' | 'skills'> {
  updateAgent: (agentId: string, patch: UpdateAgent) => Promise<Agent>
  onError: (error: unknown) => void
}

function createAgentSaver({ agent, skills, updateAgent, onError }: AgentSaverOptions) {
  const enabled = skills.filter(({ isEnabled }) => isEnabled).map(({ id }) => id)
  // The service answers without the skills, and with its secrets masked.
  let stored = valuesOfAgent(agent, enabled)
  const saver = new AutoSaver<AgentValues, UpdateAgent>({
    values: stored,
    diff: diffAgent,
    async save(patch) {
      const sent = saver.getState().values
      const { envVars } = patch.configuration?.env_vars ? sent : stored
      const { skillIds } = patch.skillUpdates ? sent : stored
      stored = { ...valuesOfAgent(await updateAgent(agent.id, patch), skillIds), envVars }
      return stored
    },
    onError,
  })
  return saver
}
