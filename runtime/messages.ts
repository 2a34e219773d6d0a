import { reportError } from './errors'
import type { MessageListener, Messages, RequestHandler } from './types'

/** Keeps who answers and who listens on which channel; knows neither server nor windows. */
function createMessages(): Messages {
  const handlers = new Map<string, RequestHandler>()
  const asked = Promise.withResolvers<void>()
  const unanswered = new Set<Promise<unknown>>()
  const listeners = new Map<string, Set<{ listener: MessageListener }>>()
  let held: Promise<unknown> | null = null

  return {
    holdUntil(ready) {
      held = ready.then(() => void (held = null))
    },

    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`The channel "${channel}" already has a handler`)
      handlers.set(channel, handler)
      return () => {
        if (handlers.get(channel) === handler) handlers.delete(channel)
      }
    },

    on(channel, listener) {
      const entry = { listener }
      const entries = listeners.get(channel) ?? new Set()
      listeners.set(channel, entries.add(entry))
      return () => entries.delete(entry)
    },

    async request(event, channel, args) {
      if (held) await held
      asked.resolve()
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`Nobody answers on the channel "${channel}"`)
      const answer = Promise.resolve(handler(event, ...(args as never[])))
      unanswered.add(answer)
      return await answer.finally(() => unanswered.delete(answer))
    },

    whenAsked: () => asked.promise,

    async whenAnswered() {
      while (unanswered.size > 0) await Promise.allSettled(unanswered)
    },

    deliver(event, channel, args) {
      if (held) return void held.then(() => messages.deliver(event, channel, args))
      for (const { listener } of listeners.get(channel) ?? []) {
        try {
          listener(event, ...(args as never[]))
        } catch (error) {
          reportError(error, `a listener of the channel "${channel}"`)
        }
      }
    },
  }
}

export const messages = createMessages()
