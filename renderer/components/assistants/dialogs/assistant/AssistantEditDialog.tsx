import type { Assistant } from '@shared/data/assistant'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useAssistantMutations } from '@renderer/hooks/assistants'

import { SettingGroup } from '../../../settings'
import { AutoSaver } from '@renderer/hooks/AutoSaver'
import { KnowledgeBaseField } from '../fields/KnowledgeBaseField'
import { PromptField } from '../fields/PromptField'
import { EditSections, ResourceEditDialog } from '../ResourceEditDialog'
import { useAutoSaver } from '@renderer/hooks/useAutoSaver'
import { tellFailure } from '@renderer/services/tellFailure'
import { AssistantBasicFields } from './AssistantBasicFields'
import { AssistantModelFields } from './AssistantModelFields'
import { AssistantToolsFields } from './AssistantToolsFields'
import { type AssistantValues, diffAssistant, valuesOfAssistant } from './assistantValues'

interface AssistantEditDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  /** Absent while it is read. */
  assistant: Assistant | undefined
  initialTab?: string
}

/** Edits an assistant. There is no button that saves: every change is stored by itself. */
export function AssistantEditDialog({ assistant, initialTab, ...dialog }: AssistantEditDialogProps) {
  const { t } = useTranslation()
  return (
    <ResourceEditDialog {...dialog} title={t('assistants.edit.title')}>
      {assistant && <AssistantEditor key={assistant.id} assistant={assistant} initialTab={initialTab} />}
    </ResourceEditDialog>
  )
}

function AssistantEditor({ assistant, initialTab }: { assistant: Assistant; initialTab?: string }) {
  const { t } = useTranslation()
  const { updateAssistant } = useAssistantMutations()
  // Somebody may have closed the dialog already.
  const onError = (failure: unknown) =>
    tellFailure(failure, 'library.config.save_failed', 'Failed to auto-save assistant edit dialog', {
      id: assistant.id,
    })
  const [saver] = useState(
    () =>
      new AutoSaver({
        values: valuesOfAssistant(assistant),
        diff: diffAssistant,
        save: async (patch) => valuesOfAssistant(await updateAssistant(assistant.id, patch)),
        onError,
      }),
  )
  const { values, error } = useAutoSaver(saver)
  const form = { values, change: saver.change }
  return (
    <EditSections
      initialTab={initialTab}
      error={error !== undefined && t('library.config.save_failed')}
      sections={[
        {
          id: 'basic',
          label: t('library.config.tabs.basic'),
          content: <AssistantBasicFields {...form} />,
        },
        {
          id: 'prompt',
          label: t('library.config.tabs.prompt'),
          content: (
            <PromptField
              value={values.prompt}
              name={values.name}
              modelName={values.modelId === assistant.modelId ? assistant.modelName : undefined}
              className="h-full"
              onChange={(prompt) => saver.change({ prompt })}
            />
          ),
        },
        {
          id: 'knowledge',
          label: t('library.config.tabs.knowledge'),
          content: (
            <SettingGroup>
              <KnowledgeBaseField
                modelId={values.modelId}
                value={values.knowledgeBaseIds}
                onChange={(knowledgeBaseIds) => saver.change({ knowledgeBaseIds })}
              />
            </SettingGroup>
          ),
        },
        {
          id: 'tools',
          label: t('library.config.tabs.tools'),
          content: <AssistantToolsFields {...form} />,
        },
        {
          id: 'advanced',
          label: t('library.config.tabs.advanced'),
          content: <AssistantModelFields {...form} />,
        },
      ]}
    />
  )
}

export interface AssistantFieldsProps {
  values: AssistantValues
  change: (changes: Partial<AssistantValues>) => void
}
