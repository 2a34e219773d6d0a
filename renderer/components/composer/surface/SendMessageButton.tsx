import { ArrowUpIcon, SquareIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button, cn, onFirstClick } from '@renderer/components/kit'

interface SendMessageButtonProps {
  disabled: boolean
  /** Says why nothing can be sent. */
  onDisabledClick?: () => void
  sendMessage: () => void
}

export function SendMessageButton({ disabled, onDisabledClick, sendMessage }: SendMessageButtonProps) {
  const { t } = useTranslation()
  return (
    <Button
      data-ui="chat.composer.action.send"
      size="icon"
      className={cn(
        'size-8 rounded-full',
        disabled && 'cursor-not-allowed opacity-50 aria-disabled:pointer-events-auto',
      )}
      aria-label={t('chat.input.send')}
      aria-disabled={disabled}
      tabIndex={disabled ? -1 : 0}
      onClick={disabled ? onDisabledClick : onFirstClick(sendMessage)}
    >
      <ArrowUpIcon aria-hidden />
    </Button>
  )
}

interface PauseButtonProps {
  /** The next message is to be sent beside it. */
  isMinor?: boolean
  onPause: () => void
}

export function PauseButton({ isMinor = false, onPause }: PauseButtonProps) {
  const { t } = useTranslation()
  return (
    <Button
      data-ui="chat.composer.action.pause"
      variant={isMinor ? 'ghost' : 'default'}
      size="icon"
      className="size-8 rounded-full"
      aria-label={t('chat.input.pause')}
      onClick={onFirstClick(onPause)}
    >
      <SquareIcon size={12} fill="currentColor" aria-hidden />
    </Button>
  )
}
