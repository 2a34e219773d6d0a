import type { MessagePart } from '@shared/data/message'
import { useEffect, useMemo, useState } from 'react'

import { type ComposerDraft, joinDrafts } from '@renderer/components/composer/document/draft'
import { keepEdit, type KeptEdit, readEdit } from '@renderer/components/composer/drafts'
import { createEditableMessageDraft, type EditableMessage } from '@renderer/components/composer/editMessage'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { askToDrop, sayAgain } from '@renderer/components/kit'
import type { MessageListItem } from '@renderer/components/message-list'
import { topicMessages } from '@renderer/conversation/actions/editMessage'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('MessageEditing')

export interface EditedMessage extends EditableMessage {
  message: KeptEdit['message']
  parts: readonly MessagePart[]
}

/** A sent message that is back in the composer; what was being written waits behind it. */
export function useMessageEditing(topicId: string, editor: ComposerEditor) {
  const [edited, setEdited] = useState<EditedMessage>()
  const { goOn, ...actions } = useMemo(() => {
    /** The message in the field. */
    let current: EditedMessage | undefined
    const keep = () => {
      const { ownDraft: own, draft } = editor
      const isBegun = current && editor.isLentChanged
      keepEdit(topicId, isBegun ? { message: current!.message, own, draft } : undefined)
    }
    const show = (next: EditedMessage | undefined) => {
      current = next
      keep()
      setEdited(next)
    }
    const mayBeLeft = async () => !current || !editor.isLentChanged || (await askToDrop())
    const stopEditing = () => {
      editor.takeBack()
      editor.focusEnd()
      show(undefined)
    }
    /** Whoever has looked at another conversation, or ended the program, goes on rewriting the message. */
    const restore = async ({ message, own, draft }: KeptEdit) => {
      const parts = await topicMessages.read(message.id)
      // Something else was written meanwhile, also in another window.
      if (current || editor.draft.text !== joinDrafts(own, draft).text) return
      const next = { message, parts, ...createEditableMessageDraft(parts) }
      editor.setDraft(own)
      editor.lend(next, draft, { isChanged: true })
      if (editor.tiptap.isFocused) editor.focusEnd()
      show(next)
    }
    return {
      /** Gives back what ends the keeping. */
      goOn(): () => void {
        const kept = current ? undefined : readEdit(topicId)
        if (kept)
          restore(kept).catch((error: unknown) => logger.warn('An edited message is gone', error as Error))
        return editor.subscribeInput(keep)
      },
      async startEditing({ id, role }: MessageListItem, parts: readonly MessagePart[]): Promise<void> {
        if (current?.message.id === id) return editor.focusEnd()
        if (!(await mayBeLeft())) return
        // Something that was sent before, and that they have rewritten.
        if (!current && editor.isLentChanged) editor.keepLent()
        const next = { message: { id, role }, parts, ...createEditableMessageDraft(parts) }
        editor.lend(next, next.draft)
        editor.focusEnd()
        show(next)
      },
      /** Without it the draft that waits is shown again. */
      stopEditing,
      async leaveEditing(): Promise<void> {
        if (!(await mayBeLeft())) return
        stopEditing()
        // Others see that the message is gone.
        sayAgain(editor.tiptap.view.dom)
      },
      /** It could not be sent. */
      resumeEditing(next: EditedMessage, draft: ComposerDraft): void {
        if (editor.isLentChanged) editor.keepLent()
        editor.lend(next, draft, { isChanged: true })
        editor.focusEnd()
        show(next)
      },
    }
  }, [topicId, editor])
  useEffect(goOn, [goOn])
  return { edited, ...actions }
}
