import { isRecord } from '@shared/utils/isRecord'

import {
  COMPOSER_TOKEN_NODE_NAME,
  type ComposerToken,
  normalizeComposerTokenAttrs,
  restoredTextSuffixOf,
} from './composerToken'
import type { ComposerDraft, ComposerDraftToken } from './draft'

/** An editor's document as plain data. Those that this module makes have one paragraph. */
export interface ComposerNode {
  /** "doc", "paragraph", "text", "hardBreak" or "composerToken". */
  type: string
  text?: string
  attrs?: unknown
  content?: ComposerNode[]
}

/** The text that goes to the model, and where the chips stand in it. Runs with every edit. */
export function serializeComposerDocument(document: ComposerNode): ComposerDraft {
  const draft: ComposerDraft = { text: '', tokens: [] }
  append(draft, document)
  return draft
}

function append(draft: ComposerDraft, { type, text = '', attrs, content = [] }: ComposerNode): void {
  if (type === 'text') {
    draft.text += text
  } else if (type === 'hardBreak') {
    draft.text += '\n'
  } else if (type === COMPOSER_TOKEN_NODE_NAME) {
    const token = normalizeComposerTokenAttrs(attrs)
    draft.tokens.push({ ...token, index: draft.tokens.length, textOffset: draft.text.length })
    draft.text += (token.promptText ?? '') + restoredTextSuffixOf(token)
  } else {
    for (const [index, node] of content.entries()) {
      if (type === 'doc' && index > 0) draft.text += '\n'
      append(draft, node)
    }
  }
}

/** The document of a draft, for writing on. A chip whose text is no longer there is left out, and the text stays. */
export function createComposerContent(
  text: string,
  tokens: readonly ComposerDraftToken[],
  isRestorableKind: (kind: ComposerToken['kind']) => boolean,
): ComposerNode {
  const restorable = tokens
    .filter(({ kind, label }) => isRestorableKind(kind) && label !== '')
    .toSorted((a, b) => a.textOffset - b.textOffset || a.index - b.index)
  const content: ComposerNode[] = []
  let end = 0
  for (const { index: _index, textOffset, ...token } of restorable) {
    const start = Math.max(end, Math.min(textOffset, text.length))
    const { promptText = '' } = token
    if (!text.startsWith(promptText, start)) continue
    content.push(...createTextContent(text.slice(end, start)))
    end = start + promptText.length
    const suffix = token.kind === 'quote' && promptText ? getRestorableQuoteTextSuffix(text, end) : ''
    content.push(createComposerTokenNode(token, suffix))
    end += suffix.length
  }
  content.push(...createTextContent(text.slice(end)))
  return { type: 'doc', content: [{ type: 'paragraph', content }] }
}

export function createComposerTokenNode(
  { payload, ...token }: ComposerToken,
  restoredTextSuffix = '',
): ComposerNode {
  const own = { ...(isRecord(payload) && payload), ...(restoredTextSuffix && { restoredTextSuffix }) }
  const attrs = isRecord(payload) || restoredTextSuffix ? { ...token, payload: own } : token
  return { type: COMPOSER_TOKEN_NODE_NAME, attrs }
}

/** Text as an editor holds it within a paragraph. */
export const createTextContent = (text: string): ComposerNode[] =>
  text
    .split(/\r\n?|\n/)
    .flatMap((line, index): ComposerNode[] => [
      ...(index > 0 ? [{ type: 'hardBreak' }] : []),
      ...(line ? [{ type: 'text', text: line }] : []),
    ])

/** The rest of the empty line that ends a quotation: the chip stands for it, so that the cursor isn't two lines below. */
function getRestorableQuoteTextSuffix(text: string, end: number): string {
  const there = /\n{0,2}$/.exec(text.slice(Math.max(0, end - 2), end))![0].length
  return text
    .slice(end)
    .match(/^\n*/)![0]
    .slice(0, 2 - there)
}
