import { isTranslateLangCode, type TranslateLangCode } from '@shared/data/preference'
import type { TranslateLanguage } from '@shared/data/translate'
import { TRANSLATE_STREAM_PREFIX } from '@shared/ipc/translate'

import { uuid } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { drawIntervalOf, requestFrameAt } from '@renderer/services/drawInterval'
import { ipcApi } from '@renderer/services/ipcApi'
import { followPromptStream } from '@renderer/services/promptStream'

export type TranslateTarget = TranslateLangCode | Pick<TranslateLanguage, 'langCode'>

/** Hears the whole text so far, as often as it can be drawn, and at the end once the finished one. */
export type OnTranslateResponse = (text: string, isComplete: boolean) => void

/** Translates a text by the model that the user has chosen for it. */
export async function translateText(
  text: string,
  target: TranslateTarget,
  onResponse?: OnTranslateResponse,
  signal?: AbortSignal,
): Promise<string> {
  if (signal?.aborted) throw new DOMException('Translation aborted before start', 'AbortError')
  const targetLangCode = typeof target === 'string' ? target : target.langCode
  if (!isTranslateLangCode(targetLangCode) || targetLangCode === 'unknown') {
    throw new Error(`Invalid target language: ${targetLangCode}`)
  }
  const streamId = TRANSLATE_STREAM_PREFIX + uuid()
  let gathered = ''
  let cut: 'too_long' | 'withheld' | undefined
  let cancelTelling: (() => void) | undefined
  let nextTellingAt = 0
  const tell = () => {
    cancelTelling = undefined
    onResponse?.(gathered, false)
    nextTellingAt = performance.now() + drawIntervalOf(gathered.length)
  }
  const end = await followPromptStream({
    streamId,
    signal,
    open: () => ipcApi.request('translate.open', { streamId, text, targetLangCode }),
    onChunk(chunk) {
      if (chunk.type === 'data-cut') cut = chunk.data.reason === 'length' ? 'too_long' : 'withheld'
      if (chunk.type !== 'text-delta') return
      gathered += chunk.delta
      cancelTelling ??= requestFrameAt(nextTellingAt, tell)
    },
  })
  if (cancelTelling) {
    cancelTelling()
    tell()
  }
  if (end.status === 'error') {
    const { error } = end
    const failure = new Error(error.message || 'Translation stream error')
    // What kind it is stands in the record.
    throw Object.assign(failure, { name: error.name ?? failure.name, data: error })
  }
  const translation = gathered.trim()
  // Somebody else has ended it, so this is half a translation; what there is of it stays on the screen.
  if (end.status === 'paused' && !signal?.aborted) throw new Error(i18n.t('translate.error.interrupted'))
  if (cut) throw new Error(i18n.t(`message.chat.completion.${cut}`))
  if (!translation) throw new Error(i18n.t('translate.error.empty'))
  onResponse?.(translation, true)
  return translation
}

/** Texts of the main process for the user are named by their key. */
const TRANSLATE_ERROR_KEY_PATTERN = /\btranslate\.error\.\w+(?:\.\w+)*/

export function localizeTranslateError<Failure>(error: Failure): Failure | Error {
  if (!(error instanceof Error)) return error
  const [key] = TRANSLATE_ERROR_KEY_PATTERN.exec(error.message) ?? []
  if (!key) return error
  const localized = new Error(i18n.t(key), { cause: error.cause })
  return Object.assign(localized, { name: error.name, stack: error.stack })
}
