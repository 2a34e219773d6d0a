import type { MessagePart } from '@shared/data/message'

import { createComposerRichClipboardContentFromPartGroups } from '@renderer/components/composer/clipboard'

import { textOf } from './textOf'
import type { MessageListActions } from './types'

/** What was said in these messages; the tokens of a question come along where the target knows them. */
export function copyMessages(
  messages: readonly (readonly MessagePart[])[],
  { copyText, copyRichContent }: MessageListActions,
): void | Promise<void> {
  const rich = copyRichContent && createComposerRichClipboardContentFromPartGroups(messages, '\n\n')
  if (rich) return copyRichContent(rich)
  const text = messages.map((parts) => textOf(parts).trim()).filter(Boolean)
  if (text.length > 0) return copyText?.(text.join('\n\n'))
}
