import { type ReactNode, useEffectEvent, useLayoutEffect } from 'react'

import { toast } from '@renderer/components/kit'

import type { ComposerDraft } from '../document/draft'
import type { ComposerEditor } from '../editor/ComposerEditor'
import { ComposerField, useComposer } from '../editor/ComposerField'
import { useSendKey } from '../sendKey'
import { EditableChip } from './EditableChip'
import { PauseButton, SendMessageButton } from './SendMessageButton'

export interface ComposerSurfaceProps {
  /** The field with what is being written. Whoever shows the surface owns it: `useState(() => new ComposerEditor(draft))`. */
  editor: ComposerEditor
  placeholder: string
  /** Nothing can be sent now; the reason is what the user is told. */
  sendDisabled?: boolean
  sendBlockedReason?: string
  /** An answer is on its way. */
  isLoading?: boolean
  onPause?: () => void
  /** The field keeps what it holds; the page clears it when the message is on its way. */
  onSendDraft: (draft: ComposerDraft) => void
  /** Escape that nothing in the composer has a use for. */
  onEscape?: () => void
  /** Messages that wait for their turn. */
  queueContent?: ReactNode
  /** At the left below the text. */
  controls?: ReactNode
  /** Beside the send button. */
  sendAccessory?: ReactNode
}

/** A place to write a message in, for every page that has one. What is written, sent and offered is the page's matter. */
export function ComposerSurface({
  editor,
  placeholder,
  sendDisabled = false,
  sendBlockedReason,
  isLoading = false,
  onPause,
  onSendDraft,
  onEscape,
  queueContent,
  controls,
  sendAccessory,
}: ComposerSurfaceProps) {
  const isSendKey = useSendKey()
  const isEmpty = useComposer(editor, ({ isEmpty: is }) => is)
  const isBlank = useComposer(editor, ({ draft, tokens }) => tokens.length === 0 && !draft.text.trim())

  const send = () => {
    if (!sendDisabled) return onSendDraft(editor.draft)
    if (sendBlockedReason) void toast.info(sendBlockedReason)
  }
  const onKeyDown = useEffectEvent((event: KeyboardEvent): boolean => {
    if (event.isComposing) return false
    if (isSendKey(event)) {
      event.preventDefault()
      if (!event.repeat) send()
      return true
    }
    if (event.key === 'Escape') onEscape?.()
    return false
  })
  useLayoutEffect(() => editor.connect({ onKeyDown: (event) => onKeyDown(event) }), [editor])
  useLayoutEffect(() => {
    const { dom } = editor.tiptap.view
    for (const name of ['aria-label', 'aria-placeholder']) dom.setAttribute(name, placeholder)
  }, [editor, placeholder])

  return (
    // As wide as the messages above it, which leave room for their scrollbar.
    <div className="shrink-0 overflow-hidden [scrollbar-gutter:stable_both-edges]">
      <div className="mx-auto w-full max-w-[800px] px-6 pb-5 max-sm:px-3">
        {queueContent}
        <div
          data-ui="chat.composer-surface"
          className="flex cursor-text flex-col rounded-2xl border border-input bg-field shadow-md transition-[border-color] focus-within:border-control"
          onClick={({ target, currentTarget }) => {
            // Menus lie elsewhere in the page, and buttons keep their focus.
            const isOwn = currentTarget.contains(target as Node)
            if (isOwn && !(target as Element).closest('button, input, .ProseMirror')) editor.focus()
          }}
        >
          <div className="relative">
            {isEmpty && (
              <span
                aria-hidden
                className="pointer-events-none absolute inset-x-4 top-3 truncate text-base text-muted-foreground"
              >
                {placeholder}
              </span>
            )}
            <ComposerField
              editor={editor}
              className="composer-field max-h-[40vh] min-h-11 overflow-y-auto px-4 pt-3 pb-1 text-base"
              renderChip={(chip) => <EditableChip editor={editor} chip={chip} />}
            />
          </div>
          <div className="flex items-center justify-between gap-2 p-2">
            <div className="flex min-w-0 items-center gap-1">{controls}</div>
            <div className="flex shrink-0 items-center gap-1">
              {sendAccessory}
              {isLoading && isBlank && onPause ? (
                <PauseButton onPause={onPause} />
              ) : (
                <SendMessageButton
                  disabled={sendDisabled || isBlank}
                  onDisabledClick={() => sendDisabled && send()}
                  sendMessage={send}
                />
              )}
            </div>
          </div>
        </div>
      </div>
    </div>
  )
}
