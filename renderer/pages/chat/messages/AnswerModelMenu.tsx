import type { ReactElement } from 'react'

import { CommandPopupMenu } from '@renderer/command'
import { ModelAvatar } from '@renderer/components/kit'
import { useMessageListActions } from '@renderer/components/message-list'

import { useChatModels } from '../useChatModels'

interface AnswerModelMenuProps {
  messageId: string
  /** The button. */
  children: ReactElement<{ 'data-ui'?: string }>
}

/** Has a question answered by a model of the reader's choice. */
export function AnswerModelMenu({ messageId, children }: AnswerModelMenuProps) {
  const { regenerateMessage } = useMessageListActions()
  const { models } = useChatModels()
  return (
    <CommandPopupMenu
      location="webcontents.context"
      align="start"
      contentClassName="max-h-80"
      extraItems={models.map((model) => ({
        type: 'item',
        id: model.id,
        label: model.name,
        icon: <ModelAvatar model={model} size={16} />,
        onSelect: () => void regenerateMessage?.(messageId, { modelId: model.id }),
      }))}
    >
      {children}
    </CommandPopupMenu>
  )
}
