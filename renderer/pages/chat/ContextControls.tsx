import type { Model } from '@shared/data/model'
import { BotIcon, SparklesIcon } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'

import { EmojiIcon, ModelAvatar, toast } from '@renderer/components/kit'
import { ModelSelector } from '@renderer/components/model-picker'
import { AssistantSelector } from '@renderer/components/resource-selector'
import { useAssistant } from '@renderer/hooks/assistants'
import { isChatModel, useDefaultModel } from '@renderer/hooks/models'
import { type RendererTopic, useTopicMutations } from '@renderer/hooks/topics'
import { formatErrorMessage } from '@renderer/services/errors'
import { ContextButton, ConversationTopBarPortal } from '@renderer/shell/conversation-shell'

interface ContextControlsProps {
  topic: RendererTopic
  /** A choice was made, or none: back to writing. */
  onClose: () => void
}

/** Who answers in this topic, at the top of it. Draws nothing while the user types. */
export const ContextControls = memo(function ContextControls(props: ContextControlsProps) {
  return (
    <ConversationTopBarPortal>
      <AssistantPicker {...props} />
      <ModelPicker {...props} />
    </ConversationTopBarPortal>
  )
})

const tell = (error: unknown) => void toast.error(formatErrorMessage(error))

function AssistantPicker({ topic, onClose }: ContextControlsProps) {
  const { t } = useTranslation()
  const { assistant } = useAssistant(topic.assistantId)
  const { patchTopic } = useTopicMutations()
  return (
    <AssistantSelector
      value={topic.assistantId}
      side="bottom"
      onChange={(assistantId) => {
        if (assistantId !== topic.assistantId) patchTopic(topic.id, { assistantId }).catch(tell)
      }}
      onOpenChange={(isOpen) => {
        if (!isOpen) onClose()
      }}
      trigger={
        <ContextButton
          aria-label={`${t('common.assistant')}: ${assistant?.name ?? t('common.none')}`}
          icon={
            assistant?.emoji ? (
              <EmojiIcon emoji={assistant.emoji} size={20} fontSize={13} className="mr-0" />
            ) : (
              <BotIcon aria-hidden />
            )
          }
          label={assistant?.name ?? t('common.assistant')}
          className="font-semibold"
        />
      }
    />
  )
}

/** New topics begin with the model that was chosen last. */
function ModelPicker({ topic, onClose }: ContextControlsProps) {
  const { t } = useTranslation()
  const { model, isModelMissing, setModel } = useAssistant(topic.assistantId)
  const { setDefaultModel } = useDefaultModel({ enabled: false })
  return (
    <ModelSelector
      value={model}
      filter={isChatModel}
      showTagFilter
      shortcut="chat.model.select"
      side="bottom"
      onSelect={(chosen: Model) => {
        Promise.all([setModel(chosen), setDefaultModel(chosen)]).catch(tell)
      }}
      onOpenChange={(isOpen) => {
        if (!isOpen) onClose()
      }}
      trigger={
        <ContextButton
          aria-label={t('common.model')}
          isIconSpare
          icon={model ? <ModelAvatar model={model} size={20} /> : <SparklesIcon aria-hidden />}
          label={model?.name ?? (isModelMissing && t('chat.input.model_required'))}
          className="max-w-64 text-muted-foreground"
        />
      }
    />
  )
}
