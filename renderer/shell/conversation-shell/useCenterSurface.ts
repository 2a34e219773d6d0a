import type { ReactNode } from 'react'
import { useState } from 'react'

type CenterSurface =
  | { conversationKey: string; type: 'resource'; kind: string }
  | { conversationKey: string; type: 'history' }

interface ResourceDefinition {
  id: string
  kind: string
  icon: ReactNode
  label: string
}

interface CenterSurfaceOptions {
  conversationKey: string
  disabled?: boolean
  resourceDefinitions?: readonly ResourceDefinition[]
}

/** What stands in a conversation's place until it is closed or another conversation is chosen. */
export function useConversationCenterSurface({
  conversationKey,
  disabled = false,
  resourceDefinitions = [],
}: CenterSurfaceOptions) {
  const [stored, setSurface] = useState<CenterSurface | null>(null)
  const counts =
    stored !== null &&
    !disabled &&
    stored.conversationKey === conversationKey &&
    (stored.type === 'history' || resourceDefinitions.some(({ kind }) => kind === stored.kind))
  // A surface that no longer counts doesn't come back with its conversation.
  if (stored && !counts) setSurface(null)
  const surface = counts ? stored : null

  const activeResourceKind = surface?.type === 'resource' ? surface.kind : null
  const historyActive = surface?.type === 'history'
  const toggle = (next: CenterSurface, isActive: boolean) => setSurface(disabled || isActive ? null : next)
  return {
    activeResourceKind,
    historyActive,
    closeSurface: () => setSurface(null),
    toggleHistory: () => toggle({ conversationKey, type: 'history' }, historyActive),
    resourceMenuItems:
      disabled || resourceDefinitions.length === 0
        ? undefined
        : resourceDefinitions.map(({ id, kind, icon, label }) => ({
            id,
            icon,
            label,
            active: kind === activeResourceKind,
            onSelect: () => toggle({ conversationKey, type: 'resource', kind }, kind === activeResourceKind),
          })),
  }
}
