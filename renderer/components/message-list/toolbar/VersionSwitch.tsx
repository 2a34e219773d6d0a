import { extractPreview } from '@shared/data/message/content'
import { ChevronLeftIcon, ChevronRightIcon } from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { awaitKeyboard, say } from '@renderer/components/kit'
import { previewMarkdown } from '@renderer/components/message/markdown/source/markdownToPlainText'
import { useRequestScrollReadingControl } from '@renderer/components/message/scroll'

import { useMessageListActions, useMessageListState, useMessageParts } from '../context'
import type { MessageListItem } from '../types'
import { MessageButton } from './MessageButton'

/** The version that was gone to last. Its switch is another one, and takes over the focus. */
let arrival: { messageId: string; step: number } | undefined

/** Goes between the versions of a question, or what one model answered again. Most messages have one alone. */
export function VersionSwitch({ message }: { message: MessageListItem }) {
  const hasVersions = useMessageListState(
    ({ getMessageSiblings }) => (getMessageSiblings?.(message)?.group.length ?? 0) > 1,
  )
  return hasVersions && <SiblingNavigator message={message} />
}

function SiblingNavigator({ message }: { message: MessageListItem }) {
  const { t } = useTranslation()
  const { setActiveBranch } = useMessageListActions()
  const getSiblings = useMessageListState((state) => state.getMessageSiblings)
  const { group = [], activeIndex = 0 } = getSiblings?.(message) ?? {}
  const parts = useMessageParts(message.id)
  const place = useRef<HTMLElement>(null)
  const requestReadingControl = useRequestScrollReadingControl(place)
  /** Behind the last one comes the first. */
  const go = (step: number) => {
    const messageId = group[(activeIndex + step + group.length) % group.length]!.id
    arrival = { messageId, step }
    // What follows may be much longer, and its end is not what is looked for.
    requestReadingControl()
    awaitKeyboard()
    void setActiveBranch?.(messageId)
  }
  const takeFocus = (element: HTMLElement | null) => {
    place.current = element
    if (!element || arrival?.messageId !== message.id) return
    const buttons = element.querySelectorAll('button')
    buttons[arrival.step > 0 ? 1 : 0]?.focus({ preventScroll: true })
    arrival = undefined
    say(`${activeIndex + 1}/${group.length} ${previewMarkdown(extractPreview(parts))}`)
  }
  return (
    <span
      ref={takeFocus}
      data-ui="chat.sibling-navigator"
      className="flex items-center text-xs text-muted-foreground tabular-nums"
    >
      <MessageButton
        label={t('chat.message.actions.previous_version')}
        icon={ChevronLeftIcon}
        onClick={() => go(-1)}
      />
      {activeIndex + 1}/{group.length}
      <MessageButton
        label={t('chat.message.actions.next_version')}
        icon={ChevronRightIcon}
        onClick={() => go(1)}
      />
    </span>
  )
}
