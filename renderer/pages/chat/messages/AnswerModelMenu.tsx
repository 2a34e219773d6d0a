import type { UniqueModelId } from '@shared/data/model'
import type { ReactElement } from 'react'

import { useMessageListActions } from '@renderer/components/message-list'
import { ModelSelector } from '@renderer/components/model-picker'
import { isChatModel } from '@renderer/hooks/models'

interface AnswerModelMenuProps {
  messageId: string
  /** Who has answered. */
  modelId: UniqueModelId | undefined
  onOpenChange?: ((isOpen: boolean) => void) | undefined
  /** The button. */
  children: ReactElement<{ 'data-ui'?: string }>
}

/** Has a question answered by a model of the reader's choice. */
export function AnswerModelMenu({ messageId, modelId, onOpenChange, children }: AnswerModelMenuProps) {
  const { regenerateMessage } = useMessageListActions()
  return (
    <ModelSelector
      value={modelId && { id: modelId }}
      filter={isChatModel}
      onOpenChange={onOpenChange}
      onSelect={(model) => void regenerateMessage?.(messageId, { modelId: model.id })}
      trigger={children}
    />
  )
}
