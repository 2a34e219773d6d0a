import { type ComposerMessageToken, type MessagePart, readZentriMeta } from '@shared/data/message'

import type { ComposerToken } from '../document/composerToken'
import { getDisplayComposerTokens, splitAtComposerTokens } from '../tokens/messageTokens'

/** Sent messages as plain text, with their tokens written out. */

type TokenName = Pick<ComposerToken, 'id' | 'label'>

const nameOf = ({ id, label }: TokenName, prefix: string) =>
  id.startsWith(prefix) ? id.slice(prefix.length) : label

export const skillMarkerOf = (token: TokenName): string => `/${nameOf(token, 'skill:')}/`
export const knowledgeMarkerOf = ({ label }: TokenName): string => `#${label}#`

type GetTokenText = (token: ComposerMessageToken, position: number) => string

/** What says more than the name that the chip shows. */
const WRITTEN_OUT = new Set<ComposerMessageToken['kind']>(['folder', 'link', 'quote'])

/** As it is read, not as it is written: the marks around the names of skills and knowledge bases are for copies alone. */
const getMessageTokenText: GetTokenText = ({ kind, promptText, label }) =>
  (WRITTEN_OUT.has(kind) && promptText) || label

const getComposerTextFromParts = (
  parts: readonly MessagePart[],
  getTokenText: GetTokenText = getMessageTokenText,
): string =>
  parts
    .flatMap((part) => (part.type === 'text' ? part : []))
    .map((part) => {
      // Files, too: "Which one is better?" says nothing without their names.
      const tokens = getDisplayComposerTokens(readZentriMeta(part)?.composer)
      return splitAtComposerTokens(part.text, tokens)
        .map((stretch) =>
          stretch.type === 'text' ? stretch.text : getTokenText(stretch.token, stretch.position),
        )
        .join('')
    })
    .filter((text) => text.trim() !== '')
    .join('\n\n')

/** Of a question; every other message has the text that is given for it. */
export function getComposerTextFromMessage(
  { role, parts = [] }: { role: string; parts?: readonly MessagePart[] },
  fallback: string,
  getTokenText?: GetTokenText,
): string {
  return (role === 'user' && getComposerTextFromParts(parts, getTokenText)) || fallback
}
