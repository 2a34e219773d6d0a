import type { UniqueModelId } from '@shared/data/model'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'

import { dropCodeDrafts } from '@renderer/components/message/code/codeDrafts'
import { keepText } from '@renderer/services/keepText'
import { loggerService } from '@renderer/services/LoggerService'

import { mayBePasted } from './clipboard/fileHandles'
import { type ComposerDraft, type ComposerDraftToken, joinDrafts } from './document/draft'
import { ComposerEditor } from './editor/ComposerEditor'

const logger = loggerService.withContext('Drafts')

/** What is written and not sent, by conversation. It is there again after a restart. */
const DRAFTS = 'zentri.draft.'
const keyOf = (conversationId: string) => DRAFTS + conversationId

/** Also while it is on its way. */
export const hasDraft = (conversationId: string): boolean =>
  [keyOf, sendingKeyOf].some((toKey) => localStorage.getItem(toKey(conversationId)) !== null)

const readDraft = (conversationId: string): ComposerDraft => readKey(keyOf(conversationId))

function readKey(key: string): ComposerDraft {
  const stored = parseJSON(localStorage.getItem(key) ?? '')
  if (!isRecord(stored) || typeof stored['text'] !== 'string') return { text: '', tokens: [] }
  const { text, tokens } = stored
  return { text, tokens: Array.isArray(tokens) ? (tokens as ComposerDraftToken[]).filter(isWhole) : [] }
}

/** The program has ended before the rest of these was there. */
const isWhole = ({ kind, promptText, payload }: ComposerDraftToken): boolean =>
  kind === 'file'
    ? isRecord(payload) && Boolean(payload['path'])
    : kind !== 'reference' || Boolean(promptText)

export const keepDraft = (conversationId: string, draft: ComposerDraft): void =>
  write(keyOf(conversationId), draft.text || draft.tokens.length > 0 ? draft : undefined)

/** The conversation is gone, and with it what was written and what waits there. */
export function dropDraft(conversationId: string): void {
  write(keyOf(conversationId), undefined)
  write(sendingKeyOf(conversationId), undefined)
  write(followupsKeyOf(conversationId), undefined)
  write(modelsKeyOf(conversationId), undefined)
  keepEdit(conversationId, undefined)
  dropCodeDrafts(conversationId)
}

const sendingKeyOf = (conversationId: string): string => `${DRAFTS}sending.${conversationId}`

/** The program may end before a message has arrived. Then its text stands in the field again after the next start. */
export function keepUntilSent(conversationId: string, draft: ComposerDraft, sent: Promise<unknown>): void {
  const key = sendingKeyOf(conversationId)
  write(key, draft)
  const forget = () => write(key, undefined)
  const settled = sent.then(forget, forget)
  // Who holds the lock still lives and sends.
  void navigator.locks.request(key, () => settled)
}

async function takeUnsent(conversationId: string): Promise<ComposerDraft | undefined> {
  const key = sendingKeyOf(conversationId)
  if (localStorage.getItem(key) === null) return undefined
  return navigator.locks.request(key, { ifAvailable: true }, (lock) => {
    if (!lock) return undefined
    const draft = readKey(key)
    write(key, undefined)
    return draft
  })
}

/** A sent message that is being rewritten, and what waits behind it. The draft has both, in case that the message is gone. */
export interface KeptEdit {
  message: { id: string; role: string }
  own: ComposerDraft
  draft: ComposerDraft
}

const editKeyOf = (conversationId: string): string => `${DRAFTS}edit.${conversationId}`

export const keepEdit = (conversationId: string, edit: KeptEdit | undefined): void =>
  write(editKeyOf(conversationId), edit)

export const readEdit = (conversationId: string): KeptEdit | undefined =>
  parseJSON(localStorage.getItem(editKeyOf(conversationId)) ?? '') as KeptEdit | undefined

const modelsKeyOf = (conversationId: string): string => `${DRAFTS}models.${conversationId}`

const modelListeners = new Set<() => void>()
function subscribeModels(listener: () => void): () => void {
  modelListeners.add(listener)
  return () => void modelListeners.delete(listener)
}

/**
 * Who shall answer there, where the person has chosen others than the conversation's own model. The same in every tab
 * that shows it.
 */
export function useAskedModels(conversationId: string) {
  const key = modelsKeyOf(conversationId)
  const stored = useSyncExternalStore(subscribeModels, () => localStorage.getItem(key))
  const modelIds = useMemo(() => (parseJSON(stored ?? '') ?? []) as UniqueModelId[], [stored])
  const setModelIds = (chosen: readonly UniqueModelId[]): void => {
    write(key, chosen.length > 0 ? chosen : undefined)
    for (const listener of modelListeners) listener()
  }
  return [modelIds, setModelIds] as const
}

/** Where the messages are kept that wait for an answer. */
export const followupsKeyOf = (conversationId: string): string => `${DRAFTS}followups.${conversationId}`

const write = (key: string, value: unknown): void => keepText(key, JSON.stringify(value))

/** The field of a conversation with what was written in it, and kept with every letter. */
export function useDraftEditor(conversationId: string): ComposerEditor {
  const [{ editor, takeNews, isBehind }] = useState(() => openDraft(conversationId))
  useEffect(() => {
    // The tab was hidden, and the same conversation may have gone on in another one.
    takeNews()
    void takeUnsent(conversationId).then(
      (unsent) => unsent && editor.setDraft(joinDrafts(unsent, editor.draft)),
    )
    // What was sent in one window must not stand in another as if it were still to be sent. Who is quick writes here
    // before the last news from there has come; then it is too late for it.
    const follow = ({ key, oldValue }: StorageEvent) => {
      if (key === keyOf(conversationId) && (isBehind(oldValue) || !document.hasFocus())) takeNews()
    }
    window.addEventListener('storage', follow)
    return () => window.removeEventListener('storage', follow)
  }, [editor, takeNews, isBehind, conversationId])
  return editor
}

function openDraft(conversationId: string) {
  cleanUpOnce()
  const read = () => localStorage.getItem(keyOf(conversationId))
  const editor = new ComposerEditor(readDraft(conversationId))
  let known = read()
  let isTaking = false
  editor.subscribeInput(() => {
    if (isTaking) return // Whoever wrote it has kept it, with files that are not whole yet.
    keepDraft(conversationId, editor.keptDraft)
    known = read()
  })
  /** What was written or sent in another place. */
  const takeNews = () => {
    if (read() === known || editor.isLentChanged) return
    known = read()
    isTaking = true
    editor.setOwnDraft(readDraft(conversationId))
    isTaking = false
  }
  /** Nothing was written here since. */
  const isBehind = (before: string | null) => before === known
  return { editor, takeNews, isBehind }
}

// ---- files of drafts ------------------------------------------------------------------------------------------

/** The files that were made for drafts, and when. A message gets copies of its own. */
const FILES = 'zentri.draftFiles'
/** Undo may still bring a token back. */
const LIFE_MS = 24 * 60 * 60 * 1000

const readFiles = (): Record<string, number> =>
  (parseJSON(localStorage.getItem(FILES) ?? '') ?? {}) as Record<string, number>

export const noteDraftFile = (entryId: string): void =>
  write(FILES, { ...readFiles(), [entryId]: Date.now() })

export const isDraftFile = (path: string): boolean => Object.keys(readFiles()).some((id) => path.includes(id))

/** The draft is sent, and undo doesn't lead back to it: else its files would stand twice among the person's own. */
export function dropSentFiles({ tokens }: ComposerDraft): void {
  const sent = JSON.stringify(tokens)
  const files = Object.entries(readFiles())
  if (!files.some(([id]) => sent.includes(id))) return
  write(FILES, Object.fromEntries(files.map(([id, madeAt]) => [id, sent.includes(id) ? 0 : madeAt])))
  cleanUp()
}

let isCleanedUp = false
function cleanUpOnce(): void {
  if (!isCleanedUp) cleanUp()
  isCleanedUp = true
}

const cleanUp = () =>
  requestIdleCallback(() => {
    deleteUnusedDraftFiles().catch((error: unknown) =>
      logger.warn('Files of old drafts could not be deleted', error),
    )
  })

/** Deletes the files of drafts that were sent or thrown away. */
async function deleteUnusedDraftFiles(): Promise<void> {
  const drafts = Object.entries(localStorage).filter(([key]) => key.startsWith(DRAFTS))
  const isNeeded = (id: string) =>
    mayBePasted(id) || drafts.some(([, draft]) => (draft as string).includes(id))
  for (const [id, madeAt] of Object.entries(readFiles())) {
    if (Date.now() - madeAt < LIFE_MS || isNeeded(id)) continue
    await window.api.file.permanentDelete({ kind: 'entry', entryId: id })
    const { [id]: _gone, ...rest } = readFiles()
    write(FILES, rest)
  }
}
