import { loggerService } from './LoggerService'

const logger = loggerService.withContext('EventEmitter')

/** What distant parts of one window ask of each other. */
export const EVENT_NAMES = {
  SEND_MESSAGE: 'SEND_MESSAGE',
  CLEAR_MESSAGES: 'CLEAR_MESSAGES',
  EDIT_MESSAGE: 'EDIT_MESSAGE',
  CHAT_COMPLETION_PAUSED: 'CHAT_COMPLETION_PAUSED',
  SHOW_ASSISTANTS: 'SHOW_ASSISTANTS',
  SWITCH_TOPIC_SIDEBAR: 'SWITCH_TOPIC_SIDEBAR',
  /** With the topic. */
  COPY_TOPIC_IMAGE: 'COPY_TOPIC_IMAGE',
  /** With the topic. */
  EXPORT_TOPIC_IMAGE: 'EXPORT_TOPIC_IMAGE',
  /** Sent as "LOCATE_MESSAGE:" and the message's id, with whether to highlight it. */
  LOCATE_MESSAGE: 'LOCATE_MESSAGE',
  LOCATE_NOTE_LINE: 'LOCATE_NOTE_LINE',
  /** With the topic. */
  CHANGE_TOPIC: 'CHANGE_TOPIC',
  /** With { topicId }. */
  FOCUS_CHAT_COMPOSER: 'FOCUS_CHAT_COMPOSER',
  GLOBAL_SEARCH_SELECT_TOPIC: 'GLOBAL_SEARCH_SELECT_TOPIC',
  /** With { messageId, targetTabId, topic }. */
  GLOBAL_SEARCH_SELECT_TOPIC_MESSAGE: 'GLOBAL_SEARCH_SELECT_TOPIC_MESSAGE',
  GLOBAL_SEARCH_SELECT_AGENT_SESSION: 'GLOBAL_SEARCH_SELECT_AGENT_SESSION',
  GLOBAL_SEARCH_SELECT_AGENT_SESSION_MESSAGE: 'GLOBAL_SEARCH_SELECT_AGENT_SESSION_MESSAGE',
  GLOBAL_SEARCH_SELECT_KNOWLEDGE_BASE: 'GLOBAL_SEARCH_SELECT_KNOWLEDGE_BASE',
  /** With { tabId, itemId }. */
  REVEAL_ACTIVE_RESOURCE_LIST: 'REVEAL_ACTIVE_RESOURCE_LIST',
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
