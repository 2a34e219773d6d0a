import type { Model } from '@shared/data/model'
import { BotIcon, ChevronDownIcon } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, EmojiIcon, toast } from '@renderer/components/kit'
import { ModelSelector } from '@renderer/components/model-picker'
import { AssistantSelector } from '@renderer/components/resource-selector'
import { useAssistant } from '@renderer/hooks/assistants'
import { isChatModel, useDefaultModel } from '@renderer/hooks/models'
import { type RendererTopic, useTopicMutations } from '@renderer/hooks/topics'
import { formatErrorMessage } from '@renderer/services/errors'
import { ConversationTopBarPortal } from '@renderer/shell/conversation-shell'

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

const triggerLook = 'min-w-0 gap-1.5 px-2 [&>svg]:shrink-0'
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
        <Button
          variant="ghost"
          size="sm"
          aria-label={`${t('common.assistant')}: ${assistant?.name ?? t('common.none')}`}
          className={cn(triggerLook, 'max-w-56 font-semibold')}
        >
          {assistant?.emoji ? (
            <EmojiIcon emoji={assistant.emoji} size={20} fontSize={13} className="mr-0" />
          ) : (
            <BotIcon aria-hidden />
          )}
          <span className="truncate">{assistant?.name ?? t('common.assistant')}</span>
          <ChevronDownIcon aria-hidden size={14} className="text-icon" />
        </Button>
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
        <Button
          variant="ghost"
          size="sm"
          aria-label={t('common.model')}
          className={cn(triggerLook, 'max-w-64 font-normal text-muted-foreground')}
        >
          <span className="truncate">
            {model?.name ?? (isModelMissing && t('chat.input.model_required'))}
          </span>
          <ChevronDownIcon aria-hidden size={14} className="text-icon" />
        </Button>
      }
    />
  )
}
