import { EventEmitter } from './EventEmitter'

interface Notice {
  type: 'info' | 'success' | 'warning' | 'error'
  title: string
}

const SHOW_NOTICE = 'SHOW_NOTICE'

/** Tells the user something from where no component is at hand; the window's toasts show it. */
export const showNotice = (type: Notice['type'], title: string): void =>
  void EventEmitter.emit(SHOW_NOTICE, { type, title } satisfies Notice)

export const onNotice = (listener: (notice: Notice) => void): (() => void) =>
  EventEmitter.on(SHOW_NOTICE, listener)
