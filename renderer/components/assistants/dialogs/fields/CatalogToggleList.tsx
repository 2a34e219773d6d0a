import type { ReactNode } from 'react'

import { Badge, Switch } from '../../../kit'

export interface CatalogItem {
  id: string
  name: string
  description?: string
  icon?: ReactNode
  badges?: readonly { label: string; tone?: 'success' | 'warning' | 'destructive' }[]
  /** False: it can be switched off, but not on. */
  pickable?: boolean
}

interface CatalogToggleListProps {
  /** Names the list. */
  label: string
  items: readonly CatalogItem[]
  isLoading?: boolean
  enabledIds: readonly string[]
  onChange: (ids: string[]) => void
  emptyLabel: string
}

/** Things of a kind, such as MCP servers or knowledge bases, of which some are switched on. */
export function CatalogToggleList({
  label,
  items,
  isLoading,
  enabledIds,
  onChange,
  emptyLabel,
}: CatalogToggleListProps) {
  if (!items.length) {
    return isLoading ? null : <p className="px-4 py-3 text-sm text-muted-foreground">{emptyLabel}</p>
  }
  return (
    <ul aria-label={label} className="divide-y">
      {items.map(({ id, name, description, icon, badges = [], pickable = true }) => {
        const isOn = enabledIds.includes(id)
        const others = enabledIds.filter((other) => other !== id)
        return (
          <li key={id} className="flex min-h-11 items-center gap-3 px-4 py-2">
            {icon}
            <label htmlFor={`catalog-${id}`} className="flex min-w-0 flex-1 flex-col">
              <span className="truncate text-sm">{name}</span>
              {description && <span className="truncate text-xs text-muted-foreground">{description}</span>}
            </label>
            {badges.map((badge) => (
              <Badge key={badge.label} variant="outline" className={badge.tone && tones[badge.tone]}>
                {badge.label}
              </Badge>
            ))}
            <Switch
              id={`catalog-${id}`}
              size="sm"
              checked={isOn}
              disabled={!isOn && !pickable}
              onCheckedChange={(next) => onChange(next ? [...others, id] : others)}
            />
          </li>
        )
      })}
    </ul>
  )
}

const tones = {
  success: 'text-success',
  warning: 'text-warning',
  destructive: 'text-destructive',
}
