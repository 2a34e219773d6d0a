import { Scrollbar } from '@renderer/components/kit'
import { ShortMessages } from '@renderer/conversation/shortAnswer'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

import type { QuickRoute } from './FeatureMenus'

interface ChatWindowProps {
  route: QuickRoute
  /** The answer has begun to come. */
  outputted: boolean
  loading: boolean
  messages: readonly UiMessage[]
  onRetry: (answerId: string) => void
}

export function ChatWindow({ route, outputted, loading, messages, onRetry }: ChatWindowProps) {
  return (
    // Turned round, it opens at its end and stays there.
    <Scrollbar id="messages" data-select-all className="flex min-h-0 flex-1 flex-col-reverse px-4">
      <div aria-busy={loading} className="mb-auto py-3">
        <ShortMessages
          messages={messages}
          isLoading={loading}
          hasOutput={outputted}
          onRetry={onRetry}
          hidesFirst={route === 'summary' || route === 'explanation'}
        />
      </div>
    </Scrollbar>
  )
}
