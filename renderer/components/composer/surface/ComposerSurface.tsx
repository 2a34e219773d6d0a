import { Maximize2Icon, Minimize2Icon } from 'lucide-react'
import {
  type CSSProperties,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, toast } from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatList } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { copyFromComposer, pasteIntoComposer, type PasteOptions } from '../clipboard/paste'
import { isBlankDraft } from '../composeMessage'
import { type ComposerDraft, excludeComposerDraftTokens } from '../document/draft'
import type { ComposerEditor } from '../editor/ComposerEditor'
import { ComposerField, useComposer } from '../editor/ComposerField'
import type { ComposerMenu, ComposerTool } from '../panel/items'
import { QuickPanel } from '../panel/QuickPanel'
import { useQuickPanel } from '../panel/useQuickPanel'
import { useSendKey } from '../sendKey'
import { ComposerToolbar } from '../toolbar/ComposerToolbar'
import { EditableChip } from './EditableChip'
import { EstimatedTokens } from './EstimatedTokens'
import { InputHistory, saveToInputHistory } from './InputHistory'
import { PauseButton, SendMessageButton } from './SendMessageButton'
import { useQuoteInsertion } from './useQuoteInsertion'
import { takeDroppedText, useFileDrop } from './useFileDrop'

interface ComposerSurfaceProps extends PasteOptions {
  /** The field with what is being written: `useDraftEditor(conversationId)`. */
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
  /** Keys that nothing else in the composer has a use for; true when the page has used it. */
  onKeyDown?: (event: KeyboardEvent) => boolean
  /** What "/" and the button with the plus offer, and the buttons beside it. Keep the list while nothing changes. */
  tools?: readonly ComposerTool[]
  /** The tools that have a button, in their order. */
  pinnedToolIds?: readonly string[]
  /** What other characters open, such as "@". */
  menus?: readonly ComposerMenu[]
  /** As low as can be while what is written fits in one line. */
  isCompactWhenSingleLine?: boolean
  /** Above the text, in the same frame. */
  header?: ReactNode
  /** Messages that wait for their turn. */
  queueContent?: ReactNode
  /** At the left below the text, behind the tools. */
  controls?: ReactNode
}

const TOOLS = '/'
/** From here on somebody may want to see more of the text at once. */
const LONG_LINES = 6
const LONG_TEXT = 600
/** So much fits beside the buttons. */
const SINGLE_LINE = 60
const NONE: readonly never[] = []

/** A place to write a message in, for every page that has one. What is written, sent and offered is the page's matter. */
export function ComposerSurface(props: ComposerSurfaceProps) {
  const {
    editor,
    placeholder,
    sendDisabled = false,
    sendBlockedReason,
    isLoading = false,
    onPause,
    onSendDraft,
    tools = NONE,
    pinnedToolIds = NONE,
    menus = NONE,
    supportedExts,
  } = props
  const { t } = useTranslation()
  const isSendKey = useSendKey()
  const [showsTokens] = usePreference('chat.input.show_estimated_tokens')
  const [fontSize] = usePreference('chat.message.font_size')
  const isEmpty = useComposer(editor, (field) => field.isEmpty)
  const isBlank = useComposer(editor, (field) => isBlankDraft(field.draft))
  const isLong = useComposer(
    editor,
    (field) => field.tiptap.state.doc.childCount > LONG_LINES || field.draft.text.length > LONG_TEXT,
  )
  const isSingleLine = useComposer(
    editor,
    ({ draft: { text } }) => text.length <= SINGLE_LINE && !text.includes('\n'),
  )
  const isCompact = isSingleLine && (props.isCompactWhenSingleLine ?? false)
  const tokenNames = useComposer(editor, ({ tokens }) => formatList(tokens.map(({ label }) => label)))
  const [isExpanded, setIsExpanded] = useState(false)
  /** The message is sent as soon as these tokens are ready. */
  const [awaitedIds, setAwaitedIds] = useState<readonly string[]>()
  const anchorName = `--composer${useId().replaceAll(/\W/g, '')}`
  const isDragging = useFileDrop(editor, supportedExts)

  const allMenus = useMemo(
    () => [
      ...(tools.length > 0 ? [{ trigger: TOOLS, label: t('settings.quickPanel.title'), items: tools }] : []),
      ...menus,
    ],
    [tools, menus, t],
  )
  const panel = useQuickPanel(editor, allMenus)

  const send = () => {
    if (isBlank) return
    if (sendDisabled) {
      if (sendBlockedReason) void toast.info(sendBlockedReason)
    } else if (editor.isWaiting) setAwaitedIds(editor.tokens.filter(editor.isAwaited).map(({ id }) => id))
    else {
      // The blank that was filled in goes with the draft, and who writes on at once would lose the first letter.
      if (editor.element.contains(document.activeElement)) editor.focus()
      // Without what only the model reads of the conversations that it refers to.
      saveToInputHistory(excludeComposerDraftTokens(editor.draft, ({ kind }) => kind === 'reference').text)
      // A list that found nothing for the message would be back as soon as the text is gone.
      panel.close()
      onSendDraft(editor.draft)
    }
  }
  const sendNow = useEffectEvent(send)
  const [history] = useState(() => new InputHistory(editor))
  useEffect(() => {
    if (!awaitedIds) return
    const end = editor.subscribeInput(() => {
      if (editor.isWaiting) return
      // Once is enough, and more news may come before this page is drawn again.
      end()
      setAwaitedIds(undefined)
      // What could not be attached is gone; the user decides whether the rest will do.
      const present = new Set(editor.tokens.map(({ id }) => id))
      if (awaitedIds.every((id) => present.has(id))) sendNow()
    })
    return end
  }, [editor, awaitedIds])

  useQuoteInsertion(editor)

  const onKeyDown = useEffectEvent((event: KeyboardEvent): boolean => {
    if (event.isComposing) return false
    if (panel.onKeyDown(event)) {
      event.preventDefault()
      return true
    }
    if (history.onKeyDown(event)) return true
    if (isSendKey(event)) {
      event.preventDefault()
      if (!event.repeat) sendNow()
      return true
    }
    if (event.key === 'Tab' && !event.ctrlKey && editor.focusVariable(event.shiftKey ? -1 : 1)) return true
    if (event.key === 'Escape' && awaitedIds) {
      setAwaitedIds(undefined)
      return true
    }
    if (event.key === 'Escape' && isExpanded && isLong) {
      setIsExpanded(false)
      return true
    }
    return props.onKeyDown?.(event) ?? false
  })
  const onPaste = useEffectEvent((event: ClipboardEvent): boolean => {
    if (!event.clipboardData) return false
    event.preventDefault()
    pasteIntoComposer(editor, event.clipboardData, props)
    return true
  })
  const onPasteElsewhere = useEffectEvent((event: ClipboardEvent) => {
    const isField = (event.target as Element).closest(
      'input, textarea, [contenteditable=true], [role=dialog]',
    )
    if (event.defaultPrevented || isField) return
    editor.focus()
    onPaste(event)
  })
  useEffect(() => {
    const handle = (event: ClipboardEvent) => onPasteElsewhere(event)
    document.addEventListener('paste', handle)
    return () => document.removeEventListener('paste', handle)
  }, [])
  const onDropText = useEffectEvent((text: string) => {
    takeDroppedText(editor, text, supportedExts).catch((error: unknown) =>
      tellFailure(error, 'chat.input.file_error'),
    )
  })
  useLayoutEffect(
    () =>
      editor.connect({
        onKeyDown: (event) => onKeyDown(event),
        onPaste: (event) => onPaste(event),
        onCopy: (event) => copyFromComposer(editor, event),
        onDropText: (text) => onDropText(text),
      }),
    [editor],
  )
  useLayoutEffect(() => {
    const { dom } = editor.tiptap.view
    for (const name of ['aria-label', 'aria-placeholder']) dom.setAttribute(name, placeholder)
  }, [editor, placeholder])

  return (
    // As wide as the messages above it, which leave room for their scrollbar.
    <div
      className="shrink-0 overflow-hidden [scrollbar-gutter:stable_both-edges]"
      // Also right beside the frame: input methods don't get the first letter that is typed outside of a field.
      onClick={({ target, currentTarget }) => {
        // Menus lie elsewhere in the page, and buttons keep their focus.
        const isOwn = currentTarget.contains(target as Node)
        if (isOwn && !(target as Element).closest('button, input, .ProseMirror, [popover]')) editor.focus()
      }}
    >
      <div className="mx-auto w-full max-w-[800px] px-6 pb-5 max-sm:px-3">
        {props.queueContent}
        <div
          data-ui="chat.composer-surface"
          className={cn(
            'flex cursor-text rounded-2xl border border-input bg-field shadow-md transition-[border-color] focus-within:border-control',
            isCompact ? 'flex-wrap items-center pr-2' : 'flex-col',
            isDragging && 'border-primary ring-3 ring-primary/20',
          )}
          style={{ anchorName }}
        >
          {panel.isVisible && <QuickPanel panel={panel} anchorName={anchorName} />}
          {props.header && <div className="w-full">{props.header}</div>}
          <div
            className={cn('relative', isCompact && 'order-2 min-w-0 flex-1')}
            style={{ '--message-size': `${fontSize / 16}rem` } as CSSProperties}
          >
            {isLong && <ExpandButton isExpanded={isExpanded} onToggle={() => setIsExpanded(!isExpanded)} />}
            {isEmpty && (
              <span
                aria-hidden
                className="pointer-events-none absolute inset-x-4 top-3 truncate text-muted-foreground message-text"
                style={isCompact ? { insetInline: 4, top: 10 } : undefined}
              >
                {placeholder}
              </span>
            )}
            <ComposerField
              editor={editor}
              className={cn(
                'min-h-11 overflow-y-auto px-4 pt-3 pb-1 message-text',
                isExpanded && isLong ? 'h-[70vh]' : 'max-h-[min(14rem,40vh)]',
                isLong && 'pr-12',
                isCompact && 'px-1 py-2.5',
              )}
              renderChip={(chip) => <EditableChip editor={editor} chip={chip} />}
            />
          </div>
          {/* What comes into a text without being typed is not read out by itself. */}
          <p aria-live="polite" aria-atomic className="sr-only">
            {tokenNames}
          </p>
          <div
            className={isCompact ? 'contents *:last:order-3' : 'flex items-center gap-2 p-2 *:last:self-end'}
          >
            <ComposerToolbar
              isCompact={isCompact}
              editor={editor}
              tools={tools}
              pinnedToolIds={pinnedToolIds}
              isOpen={(path) => panel.isOpen(TOOLS, path)}
              onOpen={(path) => panel.toggle(TOOLS, path)}
            >
              {props.controls}
            </ComposerToolbar>
            {awaitedIds && (
              <span role="status" className="truncate text-xs text-muted-foreground">
                {t('chat.input.waiting')}
              </span>
            )}
            {showsTokens && !isCompact && <EstimatedTokens editor={editor} />}
            <div className="flex gap-1">
              {isLoading && onPause && (
                <PauseButton
                  isMinor={!isBlank}
                  onPause={() => {
                    onPause()
                    // The button goes away with the answer.
                    editor.focus()
                  }}
                />
              )}
              {!(isLoading && isBlank && onPause) && (
                <SendMessageButton
                  disabled={sendDisabled || isBlank}
                  onDisabledClick={send}
                  sendMessage={() => {
                    // As with the other one: this button goes away, and the next message is written.
                    editor.focus()
                    send()
                  }}
                />
              )}
            </div>
          </div>
        </div>
      </div>
    </div>
  )
}

function ExpandButton({ isExpanded, onToggle }: { isExpanded: boolean; onToggle: () => void }) {
  const { t } = useTranslation()
  const Icon = isExpanded ? Minimize2Icon : Maximize2Icon
  return (
    <Button
      variant="ghost"
      size="icon"
      className="absolute top-2 right-3 z-1 size-7 text-icon"
      aria-label={isExpanded ? t('common.collapse') : t('common.expand')}
      aria-expanded={isExpanded}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onToggle}
    >
      <Icon aria-hidden className="size-3.5" />
    </Button>
  )
}
