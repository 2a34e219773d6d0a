import { ChevronLeftIcon, ChevronRightIcon, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn } from '@renderer/components/kit'

import { useMessageListActions, useMessageListState } from '../context'
import type { MessageListItem } from '../types'

/** What can be done with a message; seen while the pointer or the keyboard is there. */
export function MessageButtons({ isKept = false, children }: { isKept?: boolean; children: ReactNode }) {
  return (
    <div
      className={cn(
        '-mx-1.5 flex h-8 items-center gap-0.5 transition-opacity',
        !isKept &&
          '[@media(hover:hover)]:opacity-0 group-focus-within/message:opacity-100 group-hover/message:opacity-100',
      )}
    >
      {children}
    </div>
  )
}

interface MessageButtonProps {
  label: string
  icon: LucideIcon
  disabled?: boolean
  onClick: () => void
}

export function MessageButton({ label, icon: Glyph, disabled, onClick }: MessageButtonProps) {
  return (
    // The browser's own tooltip: a long conversation has hundreds of these buttons.
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={label}
      title={label}
      disabled={disabled}
      onClick={onClick}
    >
      <Glyph size={15} aria-hidden />
    </Button>
  )
}

/** The version that was gone to last. Its switch is another one, and takes over the focus. */
let arrival: { messageId: string; step: number } | undefined

/** Goes between the versions of a question, or what one model answered again. Most messages have one alone. */
export function VersionSwitch({ message }: { message: MessageListItem }) {
  const hasVersions = useMessageListState(
    ({ getMessageSiblings }) => (getMessageSiblings?.(message)?.group.length ?? 0) > 1,
  )
  return hasVersions && <Versions message={message} />
}

function Versions({ message }: { message: MessageListItem }) {
  const { t } = useTranslation()
  const { setActiveBranch } = useMessageListActions()
  const getSiblings = useMessageListState((state) => state.getMessageSiblings)
  const { group = [], activeIndex = 0 } = getSiblings?.(message) ?? {}
  const go = (step: number) => {
    const messageId = group[activeIndex + step]!.id
    arrival = { messageId, step }
    void setActiveBranch?.(messageId)
  }
  const takeFocus = (element: HTMLElement | null) => {
    if (!element || arrival?.messageId !== message.id) return
    const buttons = [...element.querySelectorAll('button')]
    if (arrival.step > 0) buttons.reverse()
    buttons.find(({ disabled }) => !disabled)?.focus({ preventScroll: true })
    arrival = undefined
  }
  return (
    <span ref={takeFocus} className="flex items-center text-xs text-muted-foreground tabular-nums">
      <MessageButton
        label={t('common.previous')}
        icon={ChevronLeftIcon}
        disabled={activeIndex === 0}
        onClick={() => go(-1)}
      />
      {activeIndex + 1}/{group.length}
      <MessageButton
        label={t('common.next')}
        icon={ChevronRightIcon}
        disabled={activeIndex === group.length - 1}
        onClick={() => go(1)}
      />
    </span>
  )
}
