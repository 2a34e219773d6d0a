import type { SelectionActionItem } from '@shared/data/preference'
import { PinIcon, RefreshCwIcon, SquareIcon, XIcon } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  cn,
  CopyButton,
  DynamicSelectionActionIcon,
  IconButton,
  onFirstClick,
} from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { WindowCorner, WindowHandle } from '@renderer/shell/window/frameless'
import { useWindowTitle } from '@renderer/shell/window/useWindowTitle'

import { useFollowText } from './useFollowText'

const logger = loggerService.withContext('SelectionActionWindow')

interface ActionWindowProps {
  action: SelectionActionItem
  /** What was selected. */
  text: string
  /** What came of it, for the clipboard. */
  result: string
  /** Puts it on the clipboard; absent: as text. */
  writeResult?: (text: string) => Promise<void>
  isLoading: boolean
  onStop: () => void
  onRetry: () => void
  /** Stands below the title. */
  options?: ReactNode
  children: ReactNode
}

const close = () => void ipcApi.request('window.close')

/** The window around what comes of selected text. */
export function ActionWindow({
  action,
  text,
  result,
  writeResult,
  isLoading,
  onStop,
  onRetry,
  options,
  children,
}: ActionWindowProps) {
  const { t } = useTranslation()
  const { contentRef, handleUserScroll } = useFollowText()
  const [isOpen, setIsOpen] = useState(false)
  const name = action.isBuiltIn ? t(action.name) : action.name
  useWindowTitle(name)
  useEscape(close)

  return (
    <div data-ui="selection.action" className="flex h-dvh flex-col border bg-background text-sm">
      <WindowHandle className="flex h-10 shrink-0 items-center gap-2 pr-1.5 pl-3">
        <DynamicSelectionActionIcon name={action.icon} size={16} className="text-icon" />
        <h1 className="min-w-0 flex-1 truncate font-medium">{name}</h1>
        <PinButton />
        <IconButton label={t('common.close')} onClick={close}>
          <XIcon />
        </IconButton>
      </WindowHandle>
      {options}
      <div
        ref={contentRef}
        onScroll={handleUserScroll}
        data-select-all
        className="min-h-0 flex-1 overflow-y-auto px-3 pb-3 select-text"
        aria-busy={isLoading}
      >
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
          className={cn(
            'mb-3 block w-full cursor-pointer border-l-2 pl-2 text-left wrap-anywhere whitespace-pre-wrap text-muted-foreground',
            !isOpen && 'line-clamp-2',
          )}
        >
          {text.trim()}
        </button>
        {children}
      </div>
      <footer className="flex h-10 shrink-0 items-center gap-1 px-2">
        {isLoading ? (
          <IconButton label={t('chat.input.pause')} onClick={onFirstClick(onStop)}>
            <SquareIcon />
          </IconButton>
        ) : (
          <IconButton label={t('chat.message.actions.regenerate')} onClick={onFirstClick(onRetry)}>
            <RefreshCwIcon />
          </IconButton>
        )}
        {result && (
          <CopyButton
            textToCopy={result}
            write={writeResult}
            tooltip={t('common.copy')}
            successFeedback="icon"
            size={16}
          />
        )}
      </footer>
      <WindowCorner />
    </div>
  )
}

/** The next window begins unpinned, as this component goes when the window hides. */
function PinButton() {
  const { t } = useTranslation()
  const [isPinned, setIsPinned] = useState(false)
  const pin = () => {
    ipcApi.request('selection.pin_action_window', !isPinned).then(
      () => setIsPinned(!isPinned),
      (error: unknown) => logger.error('The window could not be pinned', error),
    )
  }
  return (
    <IconButton label={t('subWindow.pin')} aria-pressed={isPinned} onClick={pin}>
      <PinIcon className={cn(isPinned && 'fill-current text-primary-text')} />
    </IconButton>
  )
}

/** An open menu or field takes the key for itself. */
function useEscape(onEscape: () => void): void {
  const handle = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === 'Escape' && !event.defaultPrevented) onEscape()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handle(event)
    addEventListener('keydown', listener)
    return () => removeEventListener('keydown', listener)
  }, [])
}
