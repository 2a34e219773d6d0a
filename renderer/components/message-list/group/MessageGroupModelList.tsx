import { ModelAvatar, SegmentedControl } from '@renderer/components/kit'
import {
  getMessageListItemModel,
  getMessageListItemModelName,
} from '@renderer/services/messages/messageListItem'

import { useMessageListState } from '../context'
import type { MessageListItem } from '../types'

interface ModelListProps {
  messages: readonly MessageListItem[]
  selectMessageId: string
  setSelectedMessage: (messageId: string) => void
}

/** The models that answered, of which one is shown. */
export function MessageGroupModelList({ messages, selectMessageId, setSelectedMessage }: ModelListProps) {
  return (
    <div className="flex scrollbar-none overflow-x-auto">
      <SegmentedControl
        size="sm"
        value={selectMessageId}
        onValueChange={setSelectedMessage}
        options={messages.map((message) => ({
          value: message.id,
          label: <ModelLabel message={message} isSelected={message.id === selectMessageId} />,
        }))}
      />
    </div>
  )
}

function ModelLabel({ message, isSelected }: { message: MessageListItem; isSelected: boolean }) {
  const isComing = useMessageListState((state) => state.getMessageActivityState(message).isProcessing)
  const name = getMessageListItemModelName(message)
  return (
    <>
      <span aria-hidden className={isComing ? 'animate-pulse' : undefined}>
        <ModelAvatar model={getMessageListItemModel(message)} size={20} />
      </span>
      {isSelected ? name : <span className="sr-only">{name}</span>}
    </>
  )
}
