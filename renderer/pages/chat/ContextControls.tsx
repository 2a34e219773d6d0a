import { isSupportedToolUse, type Model } from '@shared/data/model'
import { BotIcon } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'

import { AssistantSelector } from '@renderer/components/assistants/selector'
import { useMissingSearchNotice } from '@renderer/components/composer/tools/useAssistantSwitches'
import { EmojiIcon, toast } from '@renderer/components/kit'
import { useAssistant } from '@renderer/hooks/assistants'
import { useDefaultModel } from '@renderer/hooks/models'
import { type RendererTopic, useTopicMutations } from '@renderer/hooks/topics'
import { labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'
import {
  ContextButton,
  ContextModelPicker,
  ConversationTopBarPortal,
} from '@renderer/shell/conversation-shell'
import { urlForTopic } from '@renderer/shell/navigation/conversationRoute'
import { useTabNavigate } from '@renderer/shell/tabs/useRoute'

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

function AssistantPicker({ topic, onClose }: ContextControlsProps) {
  const { t } = useTranslation()
  const { assistant } = useAssistant(topic.assistantId)
  const { createTopic, patchTopic } = useTopicMutations()
  const navigate = useTabNavigate()
  const choose = (assistantId: string) => {
    if (assistantId !== topic.assistantId) patchTopic(topic.id, { assistantId }).catch(tellFailure)
  }
  return (
    <AssistantSelector
      value={topic.assistantId}
      side="bottom"
      onChange={choose}
      // What was said so far belongs to whom it was said.
      onStartWith={(assistantId) => {
        if (topic.activeNodeId === null) choose(assistantId)
        else createTopic({ assistantId }).then(({ id }) => navigate(urlForTopic(id)), tellFailure)
      }}
      onOpenChange={(isOpen) => {
        if (!isOpen) onClose()
      }}
      trigger={
        <ContextButton
          aria-label={labelled(t('common.assistant'), assistant?.name ?? t('common.none'))}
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

/** The model of the assistant; topics without one answer with the model that is set for all. */
function ModelPicker({ topic, onClose }: ContextControlsProps) {
  const { t } = useTranslation()
  const { assistant, model, isModelMissing, setModel } = useAssistant(topic.assistantId)
  const { setDefaultModel } = useDefaultModel({ enabled: false })
  const tellMissingSearch = useMissingSearchNotice()
  const choose = (chosen: Model) => {
    if (assistant?.settings.enableWebSearch) tellMissingSearch(chosen)
    if (assistant?.knowledgeBaseIds.length && !isSupportedToolUse(chosen))
      toast.warning(t('chat.input.knowledge_base_unavailable'))
    void (assistant ? setModel : setDefaultModel)(chosen).catch(tellFailure)
  }
  return (
    <ContextModelPicker
      model={model}
      fallback={isModelMissing && t('chat.input.model_required')}
      onSelect={choose}
      onClose={onClose}
    />
  )
}
