import { ChevronDownIcon } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'

import { useScrollAnchor } from '@renderer/components/message/parts/disclosure/useScrollAnchor'

interface CollapsibleProps {
  isExpanded: boolean
  onToggle: () => void
  children: ReactNode
}

/** A long question, of which the beginning is shown until the reader asks for the rest. */
export function CollapsibleUserMessageContent({ isExpanded, onToggle, children }: CollapsibleProps) {
  const { t } = useTranslation()
  const { anchorRef, withScrollAnchor } = useScrollAnchor()
  const id = useId()
  const toggle = () => {
    withScrollAnchor(() => flushSync(onToggle), { enterReadingMode: !isExpanded })
    // Whoever has read to the end finds the question again, not a later place of the conversation.
    if (isExpanded) anchorRef.current?.scrollIntoView({ block: 'nearest' })
  }
  return (
    <div
      ref={anchorRef}
      data-ui="chat.collapsible-user-message-content"
      className="flex scroll-mt-6 flex-col"
    >
      <div id={id} data-user-message-collapsible-content-preview>
        {children}
      </div>
      <button
        type="button"
        data-user-message-content-toggle
        aria-expanded={isExpanded}
        aria-controls={id}
        className="group mt-1 flex w-full items-center gap-1 rounded-sm py-1 text-left text-sm text-muted-foreground hover:text-foreground"
        onClick={toggle}
      >
        {t(`message.message.user_content.${isExpanded ? 'collapse' : 'expand'}`)}
        <ChevronDownIcon
          size={16}
          aria-hidden
          className="transition-transform duration-200 group-aria-expanded:rotate-180"
        />
      </button>
    </div>
  )
}
