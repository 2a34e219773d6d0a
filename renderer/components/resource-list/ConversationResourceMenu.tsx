import type { ReactNode } from 'react'

import { cn } from '../kit'
import { HeaderItem } from './headers'

export interface ConversationResourceMenuItem {
  id: string
  icon?: ReactNode
  label: ReactNode
  active?: boolean
  onSelect: () => void
}

/** Places that stand above a list of conversations. */
export function ConversationResourceMenu({ items }: { items?: readonly ConversationResourceMenuItem[] }) {
  if (!items?.length) return null
  return (
    <div
      data-ui="chat.conversation-resource-menu"
      data-testid="conversation-resource-menu"
      className="flex flex-col gap-0.5 px-2"
    >
      {items.map(({ id, icon, label, active, onSelect }) => (
        <HeaderItem
          key={id}
          icon={icon}
          label={label}
          aria-label={typeof label === 'string' ? label : undefined}
          aria-current={active ? 'page' : undefined}
          className={cn(active && 'bg-sidebar-accent')}
          onClick={onSelect}
        />
      ))}
    </div>
  )
}
