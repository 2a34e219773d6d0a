import { getI18n } from 'react-i18next'

import { DEFAULT_TIMEOUT, type ToastInput, type ToastStore, toastStore, type ToastType } from './ToastStore'

export interface ToastLabels {
  close: string
  error: string
  errorDescription: string
  loading: string
  success: string
}

interface LoadingInput extends ToastInput {
  promise: Promise<unknown>
  onError?: (error: unknown) => void
}

export const englishLabels: ToastLabels = {
  close: 'Close',
  error: 'Error',
  errorDescription: 'Unknown error',
  loading: 'Loading...',
  success: 'Success',
}

export function translatedLabels(t: (key: string) => string): ToastLabels {
  return {
    close: t('common.close'),
    error: t('common.error'),
    errorDescription: t('error.unknown'),
    loading: t('common.loading'),
    success: t('common.success'),
  }
}

/** How long a loading toast stays after its promise has succeeded. */
const SUCCESS_AFTER_LOADING_MS = 2000

/** Reading time per character: the default timeout is enough for about forty of them. */
const MS_PER_LETTER = DEFAULT_TIMEOUT / 40
const LONGEST_READING_MS = 10_000

/** Timeout by the length of the text. A Chinese or Japanese character counts as three, since it says as much. */
function readingTime({ title, description }: ToastInput): number {
  const texts = [title, description].filter((text) => typeof text === 'string')
  const { length } = texts.join(' ').replaceAll(/\p{Lo}/gu, '   ')
  return Math.min(Math.max(length * MS_PER_LETTER, DEFAULT_TIMEOUT), LONGEST_READING_MS)
}

let keysMade = 0
const makeKey = () => `kit-toast:${++keysMade}`

function messageOf(error: unknown): string | undefined {
  if (error instanceof Error) return error.message
  return typeof error === 'string' ? error : undefined
}

export function getToastUtilities(
  getLabels: () => ToastLabels = () => englishLabels,
  store: ToastStore = toastStore,
) {
  const show = (type: ToastType, input: ToastInput): string => {
    const key = input.key ?? makeKey()
    store.upsert({ ...input, key, type })
    return key
  }
  /** Shows a toast. A repeated text stays a single one, so that an impatient user doesn't build a stack of them. */
  const showAs = (type: ToastType) => (given: string | ToastInput) => {
    const input = typeof given === 'string' ? { title: given, key: `kit-toast:${type}:${given}` } : given
    return show(type, { timeout: readingTime(input), ...input })
  }

  /** Shows a loading toast that turns into one for success or failure. The caller still has to await the promise. */
  const loading = ({ promise, onError, icon, ...input }: LoadingInput): string => {
    const token = Symbol('loading')
    const key = input.key ?? makeKey()
    store.setLoadingToken(key, token)
    show('loading', { ...input, key, icon, title: input.title || getLabels().loading, timeout: 0 })

    /** Whether the toast still belongs to the promise: not if it was closed, or another promise has taken its key. */
    const takeToken = () => {
      if (store.getLoadingToken(key) !== token) return false
      store.unsetLoadingToken(key)
      return true
    }
    promise.then(
      () => {
        if (!takeToken()) return
        const timeout = input.timeout ?? SUCCESS_AFTER_LOADING_MS
        show('success', { ...input, key, title: input.title || getLabels().success, timeout })
      },
      (error: unknown) => {
        if (!takeToken()) return
        onError?.(error)
        const labels = getLabels()
        show('error', {
          ...input,
          key,
          title: input.title || labels.error,
          description: messageOf(error) || input.description || labels.errorDescription,
          timeout: input.timeout ?? 0,
        })
      },
    )
    return key
  }

  return {
    info: showAs('info'),
    success: showAs('success'),
    warning: showAs('warning'),
    error: showAs('error'),
    loading,
    closeToast: store.remove,
  }
}

/** Shows toasts, which are short notices at the top of the window, from anywhere in its code. */
export const toast = getToastUtilities(() => {
  const i18n = getI18n()
  return i18n ? translatedLabels((key) => i18n.t(key)) : englishLabels
})

export function success(title: string): void {
  toast.success(title)
}

export function error(title: string): void {
  toast.error(title)
}
