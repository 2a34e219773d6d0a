import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Checkbox, cn } from '@renderer/components/kit'

import { useMessageListActions, useMessageListMeta, useMessageListState } from '../context'

interface SelectableMessageProps {
  messageId: string
  className?: string
  children: ReactNode
  footer: ReactNode
}

/** What a message shows; a small card with a check mark while several are being chosen. */
export function SelectableMessage({ messageId, className, children, footer }: SelectableMessageProps) {
  const isSelecting = useMessageListState((state) => state.selection?.isMultiSelectMode)
  const { hidesFooters } = useMessageListMeta()
  if (isSelecting) return <MessageCard messageId={messageId}>{children}</MessageCard>
  return (
    <>
      <div className={className}>{children}</div>
      {hidesFooters ? <div className="h-4" /> : footer}
    </>
  )
}

function MessageCard({ messageId, children }: { messageId: string; children: ReactNode }) {
  const { t } = useTranslation()
  const { selectMessages } = useMessageListActions()
  const isSelected = useMessageListState((state) => state.selection.selectedMessageIds.includes(messageId))
  return (
    <label
      className={cn(
        'mb-2 flex w-full cursor-pointer gap-3 rounded-xl border p-3 hover:bg-accent/50',
        isSelected && 'border-primary bg-primary/5',
      )}
    >
      <Checkbox
        aria-label={t('common.select')}
        checked={isSelected}
        onCheckedChange={(checked) => selectMessages?.([messageId], checked === true)}
      />
      <div inert className="pointer-events-none max-h-50 min-w-0 flex-1 overflow-hidden">
        {children}
      </div>
    </label>
  )
}
