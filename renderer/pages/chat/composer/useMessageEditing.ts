import type { MessagePart } from '@shared/data/message'
import { useMemo, useState } from 'react'

import { createEditableMessageDraft, type EditableMessage } from '@renderer/components/composer/editMessage'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import type { MessageListItem } from '@renderer/components/message-list'

export interface EditedMessage extends EditableMessage {
  message: MessageListItem
  parts: readonly MessagePart[]
}

/** A sent message that is back in the composer; what was being written waits behind it. */
export function useMessageEditing(editor: ComposerEditor) {
  const [edited, setEdited] = useState<EditedMessage>()
  const actions = useMemo(
    () => ({
      startEditing(message: MessageListItem, parts: readonly MessagePart[]): void {
        const next = { message, parts, ...createEditableMessageDraft(parts) }
        editor.lend(next, next.draft)
        editor.focusEnd()
        setEdited(next)
      },
      /** Without it the draft that waits is shown again. */
      stopEditing(): void {
        editor.takeBack()
        editor.focusEnd()
        setEdited(undefined)
      },
    }),
    [editor],
  )
  return { edited, ...actions }
}
