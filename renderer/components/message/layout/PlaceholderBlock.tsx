import { useTranslation } from 'react-i18next'

import { DotsLoader } from '@renderer/components/kit'

import type { PlaceholderStatus } from './placeholderStatus'

interface PlaceholderBlockProps {
  isProcessing: boolean
  status?: PlaceholderStatus
}

export function PlaceholderBlock({ isProcessing, status = 'preparing' }: PlaceholderBlockProps) {
  const { t } = useTranslation()
  if (!isProcessing) return null
  return (
    <div
      role="status"
      data-ui="chat.placeholder-block.message-status-placeholder"
      data-testid="message-status-placeholder"
      className="flex min-h-6 shrink-0 items-center gap-2 text-sm text-foreground-tertiary select-none"
    >
      <span data-ui="chat.placeholder-block.message-status-text" data-testid="message-status-text">
        {t(`message.tools.placeholder.${status}`)}
      </span>
      <DotsLoader size={4} speed={0.8} />
    </div>
  )
}
