import type { Assistant } from '@shared/data/assistant'
import { lazy, Suspense } from 'react'

import { useAssistantMutations } from '@renderer/hooks/assistants'
import { isChatModel } from '@renderer/hooks/models'
import { usePreference } from '@renderer/hooks/usePreference'

const ResourceCreateWizard = lazy(async () => ({
  default: (await import('./ResourceCreateWizard')).ResourceCreateWizard,
}))

interface AssistantCreateWizardProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  onCreated: (assistant: Assistant) => void
}

/** Makes a new assistant. */
export function AssistantCreateWizard({ open, onOpenChange, onCreated }: AssistantCreateWizardProps) {
  const { createAssistant } = useAssistantMutations()
  const [defaultModelId] = usePreference('chat.default_model_id')
  if (!open) return null
  return (
    <Suspense>
      <ResourceCreateWizard
        kind="assistant"
        open
        onOpenChange={onOpenChange}
        modelFilter={isChatModel}
        initialModelId={defaultModelId}
        onSubmit={async ({ avatar, name, description, modelId, prompt, knowledgeBaseIds }) => {
          const assistant = await createAssistant({
            emoji: avatar,
            name: name.trim(),
            description,
            modelId,
            prompt,
            knowledgeBaseIds,
          })
          onOpenChange(false)
          onCreated(assistant)
        }}
      />
    </Suspense>
  )
}
