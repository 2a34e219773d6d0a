import { type KeyboardEvent, lazy, type MouseEvent, Suspense, useCallback, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'

import { useMessagePlatformActions } from '@renderer/components/message-list'
import { copyMessages } from '@renderer/components/message-list/copyMessages'
import { useShortConversation } from '@renderer/conversation/shortAnswer'
import { getRenderableText } from '@renderer/services/generate/messageText'
import { ipcApi } from '@renderer/services/ipcApi'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { ChatWindow } from './ChatWindow'
import { ClipboardPreview } from './ClipboardPreview'
import { FeatureMenus, type FeatureMenusHandle, type QuickRoute } from './FeatureMenus'
import { Footer } from './Footer'
import { InputBar } from './InputBar'
import { useClipboardText } from './useClipboardText'
import { useQuickModel } from './useQuickModel'

const TranslateWindow = lazy(() => import('./TranslateWindow'))

const FIELDS = 'input, textarea, select, [role=combobox], [aria-haspopup]'
const NO_TRANSLATION: { text: string; stop?: (() => void) | undefined } = { text: '' }

interface QuickAssistantProps {
  /** 0 while the window is hidden. */
  showings: number
  isPinned: boolean
  onPin: (isPinned: boolean) => void
}

/** One text, typed or copied, and what can be done with it. */
export function QuickAssistant({ showings, isPinned, onPin }: QuickAssistantProps) {
  const { t } = useTranslation()
  const [route, setRoute] = useState<QuickRoute>('home')
  const [userText, setUserText] = useState('')
  const [clipboardText, clearClipboardText] = useClipboardText(showings)
  /** What the features were given; it is there again on the way back. */
  const [subject, setSubject] = useState({ text: '', typed: '' })
  const [translation, setTranslation] = useState(NO_TRANSLATION)
  const input = useRef<HTMLInputElement>(null)
  const features = useRef<FeatureMenusHandle>(null)
  const { assistant, model } = useQuickModel()
  const { messages, isLoading, hasOutput, ask, askAgain, stop, clear } = useShortConversation()
  const platform = useMessagePlatformActions()
  const { notifyError } = platform

  const isHome = route === 'home'
  // What was copied goes nowhere while something else is being asked: it may be a password.
  const requestText = userText.trim() || (isHome ? clipboardText : '')
  const loading = isLoading || translation.stop !== undefined

  const send = (prompt?: string) => {
    if (!model) {
      setRoute('home')
      setUserText(userText)
      return notifyError(t('error.model.not_exists'))
    }
    void ask({ text: requestText, prompt, assistantId: assistant?.id, modelId: model.id })
  }
  const leaveHome = (next: QuickRoute) => {
    setSubject({ text: requestText, typed: userText })
    setUserText('')
    setRoute(next)
  }
  const goBack = () => {
    clear()
    setTranslation(NO_TRANSLATION)
    flushSync(() => setUserText(subject.typed))
    setRoute('home')
    input.current?.focus()
    // Something new takes the place of what was asked.
    input.current?.select()
  }
  const handleEsc = () => {
    if (loading) (translation.stop ?? stop)()
    else if (isHome) void ipcApi.request('quick_assistant.close')
    else goBack()
  }
  const followTranslation = useCallback(
    (text: string, stop: (() => void) | undefined) => setTranslation({ text, stop }),
    [],
  )

  const handleKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing || event.key === 'Process') return
    // Keyboards on the screen, remote ones and programs that type for people tell no place of the key.
    switch (event.key) {
      case 'Enter':
        if (loading) return
        event.preventDefault()
        if (!requestText) return
        if (isHome) return features.current?.useFeature()
        setRoute('chat')
        setTranslation(NO_TRANSLATION)
        setUserText('')
        return send()
      case 'Backspace':
        if (!userText) clearClipboardText()
        return
      case 'ArrowUp':
      case 'ArrowDown':
        if (!isHome) return
        event.preventDefault()
        if (event.key === 'ArrowUp') features.current?.prevFeature()
        else features.current?.nextFeature()
        return
      case 'Escape':
        event.preventDefault()
        handleEsc()
    }
  }

  /** Whoever clicks here and types on goes on asking, unless the click chose a field or marked text. */
  const returnCaret = ({ detail, target, currentTarget }: MouseEvent) => {
    const isByKey = detail === 0
    const isElsewhere = !(target instanceof Element) || !currentTarget.contains(target)
    if (isByKey || isElsewhere || target.closest(FIELDS) || !getSelection()?.isCollapsed) return
    input.current?.focus()
  }

  const isTranslation = route === 'translate'
  const copied = isTranslation ? translation.text : textOfLastAnswer(messages)
  const copy = () =>
    isTranslation
      ? platform.copyText(copied)
      : copyMessages([{ role: 'assistant', parts: [{ type: 'text', text: copied }] }], platform)
  return (
    <div
      className="flex h-dvh flex-col overflow-hidden border bg-background text-foreground"
      onClick={returnCaret}
    >
      <InputBar
        input={input}
        text={userText}
        model={model}
        placeholder={t('quickAssistant.placeholder')}
        loading={loading}
        isShown={showings > 0}
        onKeyDown={handleKeyDown}
        onChange={({ target }) => setUserText(target.value)}
      />
      {isHome ? (
        <div className="min-h-0 flex-1 overflow-y-auto">
          {!userText.trim() && <ClipboardPreview text={clipboardText} onClear={clearClipboardText} />}
          <FeatureMenus ref={features} text={requestText} setRoute={leaveHome} onSend={send} />
        </div>
      ) : route === 'translate' ? (
        <Suspense fallback={<div className="flex-1" />}>
          <TranslateWindow text={subject.text} onProgress={followTranslation} />
        </Suspense>
      ) : (
        <ChatWindow
          route={route}
          outputted={hasOutput}
          loading={isLoading}
          messages={messages}
          onRetry={askAgain}
        />
      )}
      <Footer
        route={route}
        canUseBackspace={userText !== '' || !clipboardText}
        loading={loading}
        onClear={clearClipboardText}
        onEsc={handleEsc}
        isPinned={isPinned}
        onPin={onPin}
        onCopy={copied ? () => void copy() : undefined}
      />
    </div>
  )
}

const textOfLastAnswer = (messages: readonly UiMessage[]): string =>
  getRenderableText(messages.findLast(({ role }) => role === 'assistant')?.parts)
