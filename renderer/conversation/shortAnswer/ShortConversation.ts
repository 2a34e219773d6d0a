import { LiveMessage } from '@shared/ai/LiveMessage'
import { type SerializedError, serializeError } from '@shared/ai/serializedError'
import type { MessagePart } from '@shared/data/message'
import type { UniqueModelId } from '@shared/data/model'
import { SHORT_ANSWER_PREFIX } from '@shared/ipc/shortAnswer'

import { uuid } from '@renderer/components/kit'
import { drawIntervalOfMessage, requestFrameAt } from '@renderer/services/drawInterval'
import { ipcApi } from '@renderer/services/ipcApi'
import type { UiMessage } from '@renderer/services/messages/messageListItem'
import { followPromptStream } from '@renderer/services/promptStream'

import { shareSettledPartReferences } from '../stream/settledParts'
import { finalizeLiveMessages } from './finalizeLiveMessages'

interface ShortQuestion {
  text: string
  /** What the model is to do with the text. */
  prompt?: string
  /** Of the two one is enough; the model goes before that of the assistant. */
  assistantId?: string
  modelId?: UniqueModelId
}

interface ShortConversationState {
  /** The oldest first. An answer is among them once it has begun. */
  messages: readonly UiMessage[]
  isLoading: boolean
  /** The answer to the last question has begun. */
  hasOutput: boolean
  /** Why the last answer broke off; it also stands in its message. */
  error?: SerializedError
}

const EMPTY: ShortConversationState = Object.freeze({ messages: [], isLoading: false, hasOutput: false })

/** A few questions and answers that nothing keeps: they are gone with the view that asked. */
export class ShortConversation {
  private state = EMPTY
  private readonly listeners = new Set<() => void>()
  private asked: ShortQuestion | undefined
  /** Ends the answer that is coming. */
  private end: ((error?: SerializedError) => void) | undefined

  getState = (): ShortConversationState => this.state

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  /** Resolves when the answer has ended, however it did. A question that is still being answered is given up. */
  ask = async ({ text, prompt, assistantId, modelId }: ShortQuestion): Promise<void> => {
    this.stop()
    this.asked = { text, prompt, assistantId, modelId }
    const question = prompt ? `${prompt}\n\n${text}` : text
    const messages = [...this.state.messages, createMessage('user', [{ type: 'text', text: question }])]
    this.publish({ messages, isLoading: true, hasOutput: false })

    const controller = new AbortController()
    const live = new LiveMessage()
    let answer = createMessage('assistant', [])
    let cancelFrame: (() => void) | undefined
    let nextDrawingAt = 0
    const draw = () => {
      cancelFrame = undefined
      answer = { ...answer, parts: shareSettledPartReferences(answer.parts, live.read()) }
      const hasOutput = answer.parts.length > 0
      this.publish({ messages: hasOutput ? [...messages, answer] : messages, isLoading: true, hasOutput })
      nextDrawingAt = performance.now() + drawIntervalOfMessage(answer)
    }
    const end = (this.end = (error) => {
      if (this.end !== end) return
      this.end = undefined
      controller.abort()
      cancelFrame?.()
      if (error) live.add({ type: 'data-error', data: { ...error } })
      answer = { ...answer, metadata: { ...answer.metadata, status: error ? 'error' : 'success' } }
      draw()
      const shown = finalizeLiveMessages(this.state.messages)
      this.publish({ ...this.state, messages: shown, isLoading: false, ...(error && { error }) })
    })

    const streamId = SHORT_ANSWER_PREFIX + uuid()
    const request = { streamId, messages: messages.map(toRequest), assistantId, uniqueModelId: modelId }
    try {
      const outcome = await followPromptStream({
        streamId,
        signal: controller.signal,
        open: () => ipcApi.request('ai.short_answer.open', request),
        onChunk(chunk) {
          if (live.add(chunk) && !controller.signal.aborted)
            cancelFrame ??= requestFrameAt(nextDrawingAt, draw)
        },
      })
      end(outcome.status === 'error' ? outcome.error : undefined)
    } catch (error) {
      end(serializeError(error))
    }
  }

  /** Asks the question of an answer once more. The last answer makes room for the new one. */
  askAgain = (answerId: string): void => {
    this.stop()
    const { messages } = this.state
    const place = messages.findIndex(({ id }) => id === answerId)
    const [question] = messages[place - 1]?.parts ?? []
    if (question?.type !== 'text') return
    if (place === messages.length - 1) this.publish({ ...EMPTY, messages: messages.slice(0, place - 1) })
    void this.ask({ ...this.asked, text: question.text, prompt: undefined })
  }

  /** Ends the answer and keeps what was said. */
  stop = (): void => this.end?.()

  /** Ends the answer and forgets everything. */
  clear = (): void => {
    this.stop()
    if (this.state !== EMPTY) this.publish(EMPTY)
  }

  private publish(state: ShortConversationState): void {
    this.state = state
    for (const listener of this.listeners) listener()
  }
}

function createMessage(role: 'user' | 'assistant', parts: MessagePart[]): UiMessage {
  const createdAt = new Date().toISOString()
  return { id: uuid(), role, parts, metadata: { createdAt, status: role === 'user' ? 'success' : 'pending' } }
}

const toRequest = ({ id, role, parts }: UiMessage) => ({ id, role: role as 'user' | 'assistant', parts })
