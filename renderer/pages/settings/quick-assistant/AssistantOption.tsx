import type { Assistant } from '@shared/data/assistant'
import type { Model } from '@shared/data/model'
import { useTranslation } from 'react-i18next'

import { Badge, ModelAvatar } from '@renderer/components/kit'

interface AssistantOptionProps {
  assistant: Pick<Assistant, 'id' | 'name'>
  /** Answers while no other is chosen. */
  firstAssistantId: string | undefined
  defaultModel: Model | undefined
}

export function AssistantOption({ assistant, firstAssistantId, defaultModel }: AssistantOptionProps) {
  const { t } = useTranslation()
  return (
    <span className="flex min-w-0 flex-1 items-center gap-2">
      <ModelAvatar model={defaultModel} size={18} />
      <span className="flex-1 truncate">{assistant.name}</span>
      {assistant.id === firstAssistantId && (
        <Badge variant="secondary">{t('settings.models.quick_assistant_default_tag')}</Badge>
      )}
    </span>
  )
}
