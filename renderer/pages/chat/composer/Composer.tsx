import { ArrowUpIcon, SquareIcon } from 'lucide-react'
import { type RefObject, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandRuntime } from '@renderer/command'
import { COMPOSER_INPUT_MAX_LENGTH } from '@renderer/components/composer/tokenPolicy'
import { Button, toast } from '@renderer/components/kit'
import type { SendInput } from '@renderer/conversation/actions/useChatRuntimeState'
import { useAssistant } from '@renderer/hooks/assistants'
import type { RendererTopic } from '@renderer/hooks/topics'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'

import { keepDraft, readDraft } from './drafts'
import { ModelPicker } from './ModelPicker'
import { useSendKey } from './useSendKey'

interface ComposerProps {
  topic: RendererTopic
  isTurnActive: boolean
  /** Answers whether the message is on its way. */
  onSend: (input: SendInput) => Promise<boolean>
  onStop: () => Promise<unknown>
}

export function Composer({ topic, isTurnActive, onSend, onStop }: ComposerProps) {
  const { t } = useTranslation()
  const isSendKey = useSendKey()
  const commands = useCommandRuntime()
  const { isModelMissing } = useAssistant(topic.assistantId)
  const [text, setText] = useState(() => readDraft(topic.id))
  const [isSending, setIsSending] = useState(false)
  const field = useRef<HTMLTextAreaElement>(null)
  const focusField = useCallback(() => field.current?.focus(), [])
  useEffect(() => {
    const element = field.current!
    if (!element.value) return
    // A draft goes on where it ends.
    element.setSelectionRange(element.value.length, element.value.length)
    element.scrollTop = element.scrollHeight
  }, [])

  const write = (next: string) => {
    setText(next)
    keepDraft(topic.id, next)
  }
  const send = async () => {
    const message = text.trim()
    if (!message || isSending) return
    if (isModelMissing) return commands.execute('chat.model.select')
    write('')
    setIsSending(true)
    try {
      if (!(await onSend({ text: message }))) giveBack(message)
    } catch (error) {
      giveBack(message)
      void toast.error(formatErrorMessageWithPrefix(error, t('chat.input.send_failed')))
    }
    setIsSending(false)
  }
  /** Before what was written meanwhile. */
  const giveBack = (message: string) => write([message, readDraft(topic.id)].filter(Boolean).join('\n'))
  const stop = () => {
    if (!isTurnActive) return
    onStop().catch((error: unknown) =>
      toast.error(formatErrorMessageWithPrefix(error, t('chat.message.actions.failed'))),
    )
  }
  useKeysAnywhere(field, stop)

  const canStop = isTurnActive && !text.trim()
  return (
    // As wide as the messages above it, which leave room for their scrollbar.
    <div className="shrink-0 overflow-hidden [scrollbar-gutter:stable_both-edges]">
      <div className="mx-auto w-full max-w-[800px] px-6 pb-5 max-sm:px-3">
        <div
          className="flex cursor-text flex-col rounded-2xl border border-input bg-field shadow-md transition-[border-color] focus-within:border-control"
          onClick={({ target, currentTarget }) => {
            // The list of models lies elsewhere in the page, and buttons keep their focus.
            const isOwn = currentTarget.contains(target as Node)
            if (isOwn && !(target as Element).closest('button')) field.current?.focus()
          }}
        >
          <textarea
            ref={field}
            autoFocus
            dir="auto"
            data-ui="chat.composer"
            aria-label={t('chat.input.placeholder')}
            placeholder={t('chat.input.placeholder')}
            rows={1}
            maxLength={COMPOSER_INPUT_MAX_LENGTH}
            className="field-sizing-content max-h-[40vh] min-h-11 resize-none bg-transparent px-4 pt-3 pb-1 text-base outline-none"
            value={text}
            onChange={(event) => write(event.target.value)}
            onPaste={({ clipboardData, currentTarget: { value, selectionStart, selectionEnd } }) => {
              const room = COMPOSER_INPUT_MAX_LENGTH - value.length + selectionEnd - selectionStart
              if (clipboardData.getData('text').length <= room) return
              void toast.warning(t('chat.input.paste_cut', { max: COMPOSER_INPUT_MAX_LENGTH }))
            }}
            onKeyDown={(event) => {
              // While an input method is at work, Escape drops its proposal.
              if (event.key === 'Escape' && !event.nativeEvent.isComposing) stop()
              if (!isSendKey(event)) return
              event.preventDefault()
              void send()
            }}
          />
          <div className="flex items-center justify-between gap-2 p-2">
            <ModelPicker topic={topic} onClose={focusField} />
            {canStop ? (
              <Button
                size="icon"
                className="size-8 rounded-full"
                aria-label={t('chat.input.pause')}
                onClick={stop}
              >
                <SquareIcon size={12} fill="currentColor" aria-hidden />
              </Button>
            ) : (
              <Button
                size="icon"
                className="size-8 rounded-full"
                aria-label={t('chat.input.send')}
                disabled={!text.trim()}
                onClick={() => void send()}
              >
                <ArrowUpIcon aria-hidden />
              </Button>
            )}
          </div>
        </div>
      </div>
    </div>
  )
}

/** What takes the keys for itself. */
const OTHERS =
  'input, textarea, select, [contenteditable=true], [role=dialog], [role=alertdialog], [role=menu]'

/** Whoever presses a key without having chosen a field means the conversation: letters are for the next message. */
function useKeysAnywhere(field: RefObject<HTMLTextAreaElement | null>, onEscape: () => void): void {
  const press = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.defaultPrevented || (event.target as HTMLElement).closest(OTHERS)) return
    const { key, ctrlKey, metaKey, altKey } = event
    if (key === 'Escape') onEscape()
    else if (key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey) field.current?.focus()
  })
  useEffect(() => {
    const handle = (event: globalThis.KeyboardEvent) => press(event)
    window.addEventListener('keydown', handle)
    return () => window.removeEventListener('keydown', handle)
  }, [])
}
