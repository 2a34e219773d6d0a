import type { MessagePart } from '@shared/data/message'
import type { LangCode } from '@shared/data/preference'

import type { FinishedAnswer, PersistenceBackend } from '../ai/stream/PersistenceListener'
import { messageService } from '../data/message/MessageService'

/** Keeps a finished translation on the message that was translated, in place of the one before it. */
export class TranslationBackend implements PersistenceBackend {
  readonly kind = 'translation'
  readonly canPersistEmptyTerminal = false

  constructor(
    private readonly id: string,
    private readonly targetLanguage: LangCode,
    private readonly sourceLanguage?: LangCode,
  ) {}

  persistAssistant({ finalMessage, status }: FinishedAnswer): void {
    const answer = finalMessage?.parts ?? []
    const content = answer
      .flatMap((part) => (part.type === 'text' ? part.text : []))
      .join('')
      .trim()
    // Half a translation would look like a whole one.
    if (status !== 'success' || !content || answer.some(({ type }) => type === 'data-cut')) return
    const { targetLanguage, sourceLanguage } = this
    const translation: MessagePart = {
      type: 'data-translation',
      data: { content, targetLanguage, ...(sourceLanguage && { sourceLanguage }) },
    }
    const { data } = messageService.getById(this.id)
    const others = data.parts.filter(({ type }) => type !== 'data-translation')
    messageService.update(this.id, { data: { ...data, parts: [...others, translation] } })
  }
}
