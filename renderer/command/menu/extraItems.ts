import type { ReactNode } from 'react'

/** What a page adds to a command menu. */
export type CommandMenuExtraItem =
  | { type: 'separator' }
  | {
      type: 'item'
      id: string
      label: string
      icon?: ReactNode
      badge?: ReactNode
      /** Shown as a tooltip, for instance the reason why the item is disabled. */
      description?: string
      /** Only false disables. */
      enabled?: boolean
      destructive?: boolean
      /** Present: the item shows whether it is chosen. */
      checked?: boolean
      shortcutLabel?: string
      onSelect: () => void
    }
  | {
      type: 'submenu'
      id: string
      label: string
      icon?: ReactNode
      description?: string
      enabled?: boolean
      children: CommandMenuExtraItem[]
    }
