import type { Model } from '@shared/data/model'
import { ChevronDownIcon } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, ModelAvatar, toast } from '@renderer/components/kit'
import { ModelSelector } from '@renderer/components/model-picker'
import { useAssistant } from '@renderer/hooks/assistants'
import { isChatModel, useDefaultModel } from '@renderer/hooks/models'
import type { RendererTopic } from '@renderer/hooks/topics'
import { formatErrorMessage } from '@renderer/services/errors'

interface ModelPickerProps {
  topic: RendererTopic
  onClose: () => void
}

/** Who answers in this topic. New ones begin with the model that was chosen last. Draws nothing while the user types. */
export const ModelPicker = memo(function ModelPicker({ topic, onClose }: ModelPickerProps) {
  const { t } = useTranslation()
  const { model, isModelMissing, setModel } = useAssistant(topic.assistantId)
  const { setDefaultModel } = useDefaultModel({ enabled: false })

  const choose = (chosen: Model) => {
    Promise.all([setModel(chosen), setDefaultModel(chosen)]).catch((error: unknown) =>
      toast.error(formatErrorMessage(error)),
    )
  }

  return (
    <ModelSelector
      value={model}
      filter={isChatModel}
      showTagFilter
      shortcut="chat.model.select"
      side="top"
      onSelect={choose}
      onOpenChange={(isOpen) => {
        if (!isOpen) onClose()
      }}
      trigger={
        <Button
          variant="ghost"
          size="sm"
          aria-label={t('common.model')}
          className="max-w-72 rounded-full px-2 font-normal text-muted-foreground"
        >
          {model && <ModelAvatar model={model} size={20} />}
          <span className="truncate">
            {model?.name ?? (isModelMissing && t('chat.input.model_required'))}
          </span>
          <ChevronDownIcon size={14} aria-hidden />
        </Button>
      }
    />
  )
})
