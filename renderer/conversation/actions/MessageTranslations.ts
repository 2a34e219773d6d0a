import type { MessagePart } from '@shared/data/message'

import { say } from '@renderer/components/kit'
import { markdownToPlainDocument } from '@renderer/components/message/markdown/source/markdownToPlainText'
import type { TranslationOverlayEntry } from '@renderer/components/message-list'
import { localizeTranslateError, translateText } from '@renderer/components/translate'
import { isAbortError } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import { editMessage, type MessageStore } from './editMessage'

const logger = loggerService.withContext('MessageTranslations')

type Overlay = Readonly<Record<string, TranslationOverlayEntry>>

const withoutTranslation = (parts: MessagePart[]): MessagePart[] => {
  const others = parts.filter(({ type }) => type !== 'data-translation')
  return others.length === parts.length ? parts : others
}

/**
 * The translations of messages that are under way in this window. They go on while another page is shown. A message has
 * one translation: a new one takes the place of the one before it, and only it is still written down.
 */
class MessageTranslations {
  private overlay: Overlay = {}
  private readonly running = new Map<string, AbortController>()
  private readonly listeners = new Set<() => void>()

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  /** What has come so far, by message. */
  getOverlay = (): Overlay => this.overlay

  translate = async (
    messageId: string,
    { langCode: targetLanguage }: { langCode: string },
    text: string,
    messages: MessageStore,
  ): Promise<void> => {
    if (!text.trim()) return
    this.running.get(messageId)?.abort()
    const own = new AbortController()
    this.running.set(messageId, own)
    const isCurrent = () => this.running.get(messageId) === own
    const store = (content: string) =>
      editMessage(
        messageId,
        (parts) =>
          isCurrent()
            ? [...withoutTranslation(parts), { type: 'data-translation', data: { content, targetLanguage } }]
            : parts,
        messages,
      )

    this.show(messageId, { content: '', targetLanguage })
    try {
      await store('')
      if (!isCurrent()) return
      const translation = await translateText(
        text,
        targetLanguage,
        (content) => isCurrent() && this.show(messageId, { content, targetLanguage }),
        own.signal,
      )
      await store(translation)
      // Here, since the message is drawn anew with it.
      if (isCurrent()) say(markdownToPlainDocument(translation), targetLanguage)
    } catch (error) {
      if (!isCurrent()) return
      if (!own.signal.aborted && !isAbortError(error)) {
        tellFailure(localizeTranslateError(error), 'translate.error.failed', 'Message translation failed')
      }
      await this.remove(messageId, messages).catch((failure: unknown) =>
        logger.error('Failed to clean up translation loading part:', failure as Error),
      )
    } finally {
      if (isCurrent()) {
        this.running.delete(messageId)
        this.show(messageId, undefined)
      }
    }
  }

  abort = (messageId: string): void => this.running.get(messageId)?.abort()

  remove = (messageId: string, messages: MessageStore): Promise<void> =>
    editMessage(messageId, withoutTranslation, messages)

  private show(messageId: string, entry: TranslationOverlayEntry | undefined): void {
    const { [messageId]: _before, ...others } = this.overlay
    this.overlay = entry ? { ...others, [messageId]: entry } : others
    this.listeners.forEach((listener) => listener())
  }
}

export const messageTranslations = new MessageTranslations()
