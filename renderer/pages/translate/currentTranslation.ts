import type { LangCode, TranslateLangCode } from '@shared/data/preference'
import { useSyncExternalStore } from 'react'

import { localizeTranslateError, translateText } from '@renderer/components/translate'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { isAbortError } from '@renderer/services/errors'
import { keepText } from '@renderer/services/keepText'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

const logger = loggerService.withContext('Translate')

/** What is to be translated, for the next start. */
const KEPT_TEXT = 'zentri.translate.text'
const KEEP_AFTER_MS = 500
/** Drafts of messages need room in the same place. */
const LONGEST_KEPT = 500_000

/**
 * What the page works on. It stands outside of it, since a translation goes on while another tab is in front. A
 * translation that was stopped or broke is shown as far as it came, and never counts as a whole one.
 */
interface CurrentTranslation {
  sourceText: string
  translatedContent: string
  status: 'idle' | 'translating' | 'done' | 'stopped' | 'failed'
  /** As it was found out, while nobody has chosen a language. */
  detectedLanguage?: TranslateLangCode
  translatedLanguage?: TranslateLangCode
}

let current: CurrentTranslation = {
  sourceText: localStorage.getItem(KEPT_TEXT) ?? '',
  translatedContent: '',
  status: 'idle',
}
const listeners = new Set<() => void>()
if (current.sourceText) void findLastTranslation(current)
let running: AbortController | undefined

/** After a restart the text of the last translation stands there, and so does what came of it. */
async function findLastTranslation(restored: CurrentTranslation): Promise<void> {
  try {
    const { items } = await dataApiService.get('/translate/histories', { query: { limit: 1 } })
    const [last] = items
    if (current !== restored || last?.sourceText !== restored.sourceText) return
    updateTranslation({
      translatedContent: last.targetText,
      status: 'done',
      detectedLanguage: last.sourceLanguage ?? undefined,
      translatedLanguage: last.targetLanguage ?? undefined,
    })
  } catch (error) {
    logger.warn('The last translation was not found', error as Error)
  }
}

export function updateTranslation(change: Partial<CurrentTranslation>): void {
  const { sourceText } = current
  current = { ...current, ...change }
  for (const listener of listeners) listener()
  if (current.sourceText !== sourceText) keeping ??= window.setTimeout(keepSource, KEEP_AFTER_MS)
}

let keeping: number | undefined
function keepSource(): void {
  clearTimeout(keeping)
  keeping = undefined
  const { sourceText } = current
  keepText(KEPT_TEXT, sourceText.length <= LONGEST_KEPT ? sourceText : undefined)
}
window.addEventListener('beforeunload', keepSource)

/** One fact of it: a long text that grows is drawn often enough where it is shown. */
export function useCurrentTranslation<Name extends keyof CurrentTranslation>(
  name: Name,
): CurrentTranslation[Name] {
  return useSyncExternalStore(subscribe, () => current[name])
}

export const getTranslatedContent = (): string => current.translatedContent

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Joins what was read from a file or picture to what the field holds. */
export function appendTranslateInput(text: string): void {
  const { sourceText } = current
  updateTranslation({ sourceText: sourceText.trim() ? `${sourceText.trimEnd()}\n\n${text}` : text })
}

export interface Direction {
  source: TranslateLangCode
  target: LangCode
}

interface TranslateRun {
  /** Undefined: there is nothing to translate into, which the person has been told. */
  findDirection: (text: string) => Promise<Direction | undefined>
  onComplete: (translation: { sourceText: string; targetText: string } & Direction) => Promise<unknown>
}

/** Takes the place of a translation that is still running. */
export async function startTranslation({ findDirection, onComplete }: TranslateRun): Promise<void> {
  const { sourceText } = current
  if (!sourceText.trim()) return
  running?.abort()
  const own = new AbortController()
  running = own
  const isCurrent = () => running === own
  updateTranslation({ translatedContent: '', status: 'translating', detectedLanguage: undefined })
  try {
    const direction = await findDirection(sourceText)
    if (!isCurrent()) return
    if (!direction) return updateTranslation({ status: 'idle' })
    updateTranslation({ detectedLanguage: direction.source, translatedLanguage: direction.target })
    const show = (translatedContent: string) => isCurrent() && updateTranslation({ translatedContent })
    const targetText = await translateText(sourceText, direction.target, show, own.signal)
    if (!isCurrent()) return
    updateTranslation({ status: 'done' })
    await onComplete({ sourceText, targetText, ...direction })
  } catch (error) {
    if (!isCurrent() || isAbortError(error) || current.status === 'done') return
    updateTranslation({ status: 'failed' })
    tellFailure(localizeTranslateError(error), 'translate.error.failed', 'Translation failed')
  } finally {
    if (isCurrent()) running = undefined
  }
}

export function stopTranslation(): void {
  if (!running) return
  running.abort()
  running = undefined
  updateTranslation({ status: 'stopped' })
}
