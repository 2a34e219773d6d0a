import { isTranslateLangCode, type TranslateLangCode } from '@shared/data/preference'
import type { TranslateLanguage } from '@shared/data/translate'
import { TRANSLATE_STREAM_PREFIX } from '@shared/ipc/translate'

import { uuid } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { ipcApi } from '@renderer/services/ipcApi'

export type TranslateTarget = TranslateLangCode | Pick<TranslateLanguage, 'langCode'>

/** Hears the whole text so far, and at the end once the finished one. */
export type OnTranslateResponse = (text: string, isComplete: boolean) => void

/** Translates a text by the model that the user has chosen for it. */
export function translateText(
  text: string,
  target: TranslateTarget,
  onResponse?: OnTranslateResponse,
  signal?: AbortSignal,
): Promise<string> {
  if (signal?.aborted) {
    return Promise.reject(new DOMException('Translation aborted before start', 'AbortError'))
  }
  const targetLangCode = typeof target === 'string' ? target : target.langCode
  if (!isTranslateLangCode(targetLangCode) || targetLangCode === 'unknown') {
    return Promise.reject(new Error(`Invalid target language: ${targetLangCode}`))
  }
  const streamId = TRANSLATE_STREAM_PREFIX + uuid()
  const listening = new AbortController()
  let gathered = ''

  return new Promise<string>((resolve, reject) => {
    const mine =
      <Payload extends { topicId: string }>(hear: (payload: Payload) => void) =>
      (payload: Payload) => {
        if (payload.topicId === streamId) hear(payload)
      }
    const subscriptions = [
      ipcApi.on(
        'ai.stream.chunk',
        mine(({ chunk }) => {
          if (chunk.type !== 'text-delta') return
          gathered += chunk.delta
          onResponse?.(gathered, false)
        }),
      ),
      ipcApi.on(
        'ai.stream.done',
        mine(({ status }) => {
          const translation = gathered.trim()
          // Somebody else has ended it, so this is half a translation; what there is of it stays on the screen.
          if (status === 'paused' && !signal?.aborted)
            reject(new Error(i18n.t('translate.error.interrupted')))
          else if (!translation) reject(new Error(i18n.t('translate.error.empty')))
          else {
            onResponse?.(translation, true)
            resolve(translation)
          }
        }),
      ),
      ipcApi.on(
        'ai.stream.error',
        mine(({ error }) => {
          const failure = new Error(error.message || 'Translation stream error')
          if (error.name) failure.name = error.name
          reject(failure)
        }),
      ),
    ]
    listening.signal.addEventListener('abort', () => subscriptions.forEach((unsubscribe) => unsubscribe()))
    // The end of the stream ends this call, too.
    const abort = () => ipcApi.request('ai.stream.abort', { topicId: streamId }).catch(() => {})
    signal?.addEventListener('abort', abort, { once: true, signal: listening.signal })
    ipcApi.request('translate.open', { streamId, text, targetLangCode }).catch(reject)
  }).finally(() => listening.abort())
}

/** Texts of the main process for the user are named by their key. */
export const TRANSLATE_ERROR_KEY_PATTERN = /\btranslate\.error\.\w+(?:\.\w+)*/

export function localizeTranslateError<Failure>(error: Failure): Failure | Error {
  if (!(error instanceof Error)) return error
  const [key] = TRANSLATE_ERROR_KEY_PATTERN.exec(error.message) ?? []
  if (!key) return error
  const localized = new Error(i18n.t(key), { cause: error.cause })
  return Object.assign(localized, { name: error.name, stack: error.stack })
}
