import type { ComposerMessageSnapshot, ComposerMessageToken } from '@shared/data/message'

import { isComposerMessageTokenKind } from '../tokenPolicy'

/** The tokens that a sent message shows, in the order of its text. */
export const getDisplayComposerTokens = (
  snapshot: ComposerMessageSnapshot | undefined,
): ComposerMessageToken[] =>
  (snapshot?.tokens ?? [])
    .filter(({ kind, label }) => isComposerMessageTokenKind(kind) && label !== '')
    .toSorted((a, b) => a.textOffset - b.textOffset || a.index - b.index)

type MessageStretch =
  | { type: 'text'; text: string; end: number }
  /** `position` is that among the tokens shown; `end` is the place in the text after what the token stands for. */
  | { type: 'token'; token: ComposerMessageToken; position: number; end: number }

/**
 * A message as a reader sees it: its text with tokens in the place of what they stand for. A token whose text is no longer
 * where it was is left out, and the text stays.
 */
export function splitAtComposerTokens(
  content: string,
  tokens: readonly ComposerMessageToken[],
): MessageStretch[] {
  const stretches: MessageStretch[] = []
  let end = 0
  const addText = (to: number) => {
    if (to <= end) return
    stretches.push({ type: 'text', text: content.slice(end, to), end: to })
    end = to
  }
  for (const [position, token] of tokens.entries()) {
    const offset = Math.max(0, Math.min(token.textOffset, content.length))
    const { promptText = '' } = token
    if (!content.startsWith(promptText, offset)) continue
    addText(offset)
    end = Math.max(end, offset + promptText.length)
    stretches.push({ type: 'token', token, position, end })
  }
  addText(content.length)
  return stretches
}
