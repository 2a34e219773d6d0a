import { loggerService } from './LoggerService'

const logger = loggerService.withContext('EventEmitter')

/** What distant parts of one window ask of each other. */
export const EVENT_NAMES = {
  LOCATE_NOTE_LINE: 'LOCATE_NOTE_LINE',
  /** With { topicId }. */
  FOCUS_CHAT_COMPOSER: 'FOCUS_CHAT_COMPOSER',
  /** With { tabId, itemId }. */
  REVEAL_ACTIVE_RESOURCE_LIST: 'REVEAL_ACTIVE_RESOURCE_LIST',
  /** Gives the keyboard to the page that is shown. */
  ENTER_PAGE: 'ENTER_PAGE',
  /** With the target, { kind, id }. */
  OPEN_RESOURCE_EDIT_DIALOG: 'OPEN_RESOURCE_EDIT_DIALOG',
} as const

type Listener = (payload: never) => unknown

/** The window's event bus. Listeners hear of an event after the code that sent it has run on. */
class WindowEvents {
  private readonly listeners = new Map<string, Set<Listener>>()

  on<Payload = void>(name: string, listener: (payload: Payload) => unknown): () => void {
    const listeners = this.listeners.get(name) ?? new Set()
    this.listeners.set(name, listeners.add(listener))
    return () => {
      if (listeners.delete(listener) && !listeners.size) this.listeners.delete(name)
    }
  }

  /** Resolves when every listener has finished; one that fails is logged and stops no other. */
  async emit(name: string, payload?: unknown): Promise<void> {
    await Promise.resolve()
    const heard = [...(this.listeners.get(name) ?? [])].map(async (listener) => listener(payload as never))
    for (const result of await Promise.allSettled(heard)) {
      if (result.status === 'rejected') logger.error(`A listener of ${name} failed`, result.reason)
    }
  }

  listenerCount(name: string): number {
    return this.listeners.get(name)?.size ?? 0
  }
}

export const EventEmitter = new WindowEvents()
