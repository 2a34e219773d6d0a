import { parseJSON } from '@shared/utils/parseJson'
import { useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'
import { isRecord } from '@renderer/services/shareStructure'

import type { ComposerDraft, ComposerDraftToken } from './document/draft'
import { ComposerEditor } from './editor/ComposerEditor'

const logger = loggerService.withContext('Drafts')

/** What is written and not sent, by conversation. It is there again after a restart. */
const keyOf = (conversationId: string) => `zentri.draft.${conversationId}`

export const hasDraft = (conversationId: string): boolean =>
  localStorage.getItem(keyOf(conversationId)) !== null

export function readDraft(conversationId: string): ComposerDraft {
  const stored = parseJSON(localStorage.getItem(keyOf(conversationId)) ?? '')
  if (!isRecord(stored) || typeof stored['text'] !== 'string') return { text: '', tokens: [] }
  const { text, tokens } = stored
  return { text, tokens: Array.isArray(tokens) ? (tokens as ComposerDraftToken[]) : [] }
}

export function keepDraft(conversationId: string, draft: ComposerDraft): void {
  try {
    if (draft.text || draft.tokens.length > 0) {
      localStorage.setItem(keyOf(conversationId), JSON.stringify(draft))
    } else {
      localStorage.removeItem(keyOf(conversationId))
    }
  } catch (error) {
    // The browser has room for fifty of the longest. The text stays in its field.
    logger.warn('Failed to keep a draft', error)
  }
}

export const dropDraft = (conversationId: string): void => keepDraft(conversationId, { text: '', tokens: [] })

/** The field of a conversation with what was written in it, and kept with every letter. */
export function useDraftEditor(conversationId: string): ComposerEditor {
  const [editor] = useState(() => {
    const made = new ComposerEditor(readDraft(conversationId))
    made.subscribeInput(() => keepDraft(conversationId, made.draft))
    return made
  })
  return editor
}
