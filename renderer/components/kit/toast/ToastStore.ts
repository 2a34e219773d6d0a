import type { CSSProperties, ReactElement, ReactNode } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ToastStore')

export type ToastType = 'info' | 'success' | 'warning' | 'error' | 'loading'

export interface ToastInput {
  title?: ReactNode
  description?: ReactNode
  /** A toast replaces the shown one with the same key. */
  key?: string
  /** Life time in milliseconds; 0 stays until it is closed. */
  timeout?: number
  icon?: ReactElement
  className?: string
  style?: CSSProperties
  onClick?: () => void
  onClose?: () => void
}

export interface Toast extends ToastInput {
  key: string
  type: ToastType
}

/** Life time of a toast that names none. */
export const DEFAULT_TIMEOUT = 3000

/** The toasts now shown, in the order of their first showing, and the time each has left. */
export class ToastStore {
  private queue: readonly Toast[] = []
  private listeners = new Set<() => void>()
  private timers = new Map<string, ReturnType<typeof setTimeout>>()
  private loadingTokens = new Map<string, symbol>()

  upsert = (toast: Toast): void => {
    const isShown = this.queue.some((shown) => shown.key === toast.key)
    this.queue = isShown
      ? this.queue.map((shown) => (shown.key === toast.key ? toast : shown))
      : [...this.queue, toast]
    this.stopTimer(toast.key)
    if (toast.type !== 'loading' && toast.timeout !== 0) {
      const timer = setTimeout(this.remove, toast.timeout ?? DEFAULT_TIMEOUT, toast.key)
      this.timers.set(toast.key, timer)
    }
    this.notify()
  }

  remove = (key: string): void => {
    const toast = this.queue.find((shown) => shown.key === key)
    this.forget(key)
    this.queue = this.queue.filter((shown) => shown !== toast)
    toast?.onClose?.()
    this.notify()
  }

  closeAll = (): void => {
    const closed = this.queue
    this.queue = []
    for (const toast of closed) {
      this.forget(toast.key)
      toast.onClose?.()
    }
    this.notify()
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    if (this.listeners.size > 1) {
      logger.error('multiple ToastViewport mounted in one window; every toast will render once per host')
    }
    return () => void this.listeners.delete(listener)
  }

  getSnapshot = (): readonly Toast[] => this.queue

  /** Remembers which promise a loading toast waits for. Without its token, the result of a promise isn't shown. */
  setLoadingToken = (key: string, token: symbol): void => void this.loadingTokens.set(key, token)
  getLoadingToken = (key: string): symbol | undefined => this.loadingTokens.get(key)
  unsetLoadingToken = (key: string): void => void this.loadingTokens.delete(key)

  private forget(key: string): void {
    this.stopTimer(key)
    this.unsetLoadingToken(key)
  }

  private stopTimer(key: string): void {
    clearTimeout(this.timers.get(key))
    this.timers.delete(key)
  }

  private notify(): void {
    this.listeners.forEach((listener) => listener())
  }
}

export const createToastStore = (): ToastStore => new ToastStore()

/** The store of the window's own toasts. */
export const toastStore = createToastStore()
