import type { MessagePart } from '@shared/data/message'
import { useMemo, useState } from 'react'

import type { ComposerDraft } from '@renderer/components/composer/document/draft'
import { createEditableMessageDraft, type EditableMessage } from '@renderer/components/composer/editMessage'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { askToDrop } from '@renderer/components/kit'
import type { MessageListItem } from '@renderer/components/message-list'

export interface EditedMessage extends EditableMessage {
  message: MessageListItem
  parts: readonly MessagePart[]
}

/** A sent message that is back in the composer; what was being written waits behind it. */
export function useMessageEditing(editor: ComposerEditor) {
  const [edited, setEdited] = useState<EditedMessage>()
  const actions = useMemo(() => {
    /** The message in the field. */
    let current: EditedMessage | undefined
    const show = (next: EditedMessage | undefined) => {
      current = next
      editor.focusEnd()
      setEdited(next)
    }
    const mayBeLeft = async () => !current || !editor.isLentChanged || (await askToDrop())
    const stopEditing = () => {
      editor.takeBack()
      show(undefined)
    }
    return {
      async startEditing(message: MessageListItem, parts: readonly MessagePart[]): Promise<void> {
        if (current?.message.id === message.id) return editor.focusEnd()
        if (!(await mayBeLeft())) return
        // Something that was sent before, and that they have rewritten.
        if (!current && editor.isLentChanged) editor.keepLent()
        const next = { message, parts, ...createEditableMessageDraft(parts) }
        editor.lend(next, next.draft)
        show(next)
      },
      /** Without it the draft that waits is shown again. */
      stopEditing,
      async leaveEditing(): Promise<void> {
        if (await mayBeLeft()) stopEditing()
      },
      /** It could not be sent. */
      resumeEditing(next: EditedMessage, draft: ComposerDraft): void {
        if (editor.isLentChanged) editor.keepLent()
        editor.lend(next, draft, { isChanged: true })
        show(next)
      },
    }
  }, [editor])
  return { edited, ...actions }
}
