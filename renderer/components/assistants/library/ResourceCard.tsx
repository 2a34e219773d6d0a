import type { ReactNode } from 'react'

import { ActionContextMenu, type ResolvedAction, ResourceListMoreButton } from '../../action-menus'

interface ResourceCardProps {
  icon: ReactNode
  name: string
  description?: string | null
  /** One line below the description. */
  footer?: ReactNode
  onOpen: () => void
  getActions: () => readonly ResolvedAction[]
}

/** One assistant, agent or skill. Its menu shows itself with the pointer or the keyboard. */
export function ResourceCard({ icon, name, description, footer, onOpen, getActions }: ResourceCardProps) {
  return (
    <div role="listitem" className="contents">
      <ActionContextMenu getActions={getActions}>
        <div
          data-ui="resource-catalog.card"
          className="group/card relative flex h-28 min-w-0 gap-3 rounded-xl border bg-card p-3.5 transition-colors focus-within:bg-accent/40 hover:bg-accent/40"
        >
          {icon}
          <div className="flex min-w-0 flex-1 flex-col gap-0.5">
            <button
              type="button"
              title={name}
              className="truncate pr-6 text-left text-sm font-medium outline-none after:absolute after:inset-0 after:rounded-xl focus-visible:after:ring-2 focus-visible:after:ring-ring/50"
              onClick={onOpen}
            >
              {name}
            </button>
            {description && (
              <p className="line-clamp-2 text-xs leading-relaxed text-muted-foreground" title={description}>
                {description}
              </p>
            )}
            {footer && <div className="mt-auto truncate text-xs text-foreground-tertiary">{footer}</div>}
          </div>
          <div className="absolute top-3 right-3 opacity-0 group-focus-within/card:opacity-100 group-hover/card:opacity-100 has-data-[state=open]:opacity-100">
            <ResourceListMoreButton getActions={getActions} name={name} />
          </div>
        </div>
      </ActionContextMenu>
    </div>
  )
}
