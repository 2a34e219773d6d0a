import { createContext, type ReactNode, use, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useLatest } from '@renderer/hooks/useLatest'

import {
  isReady,
  type MountedInstances,
  resolveRightPanelEntries,
  type RightPanelCapability,
  type RightPanelEntry,
  updateMountedInstances,
} from './panels'

interface OpenOptions {
  userInitiated?: boolean
}

interface RightPanelState {
  /** The page has a right pane now. */
  presentationEnabled: boolean
  presentationOpen: boolean
  presentationMaximized: boolean
  activePanelId: string | undefined
  defaultPanelId: string | undefined
  /** Whether the panel is in view. */
  isActive: (id: string) => boolean
}

interface RightPanelActions {
  canOpen: (id: string) => boolean
  /** Answers whether there is such a panel. */
  tryOpen: (id: string, options?: OpenOptions) => boolean
  /** Opens it at once or as soon as there is one. */
  requestOpen: (id: string, options?: OpenOptions) => void
  close: () => void
  toggleMaximized: () => void
}

interface RightPanelRender {
  // What a scope is only its page knows.
  entries: readonly RightPanelEntry<never>[]
  mounted: MountedInstances
  scope: unknown
}

const StateContext = createContext<RightPanelState | null>(null)
const ActionsContext = createContext<RightPanelActions | null>(null)
export const RenderContext = createContext<RightPanelRender | null>(null)

interface RightPanelProviderProps<Scope> {
  capabilities: readonly RightPanelCapability<Scope>[]
  /** What the panels are about. Hand in the same while nothing has changed. */
  scope: Scope
  defaultPanelId?: string
  /** The pane follows when this changes. */
  defaultOpen?: boolean
  onOpenChange?: (isOpen: boolean, options: OpenOptions) => void
  /** Another number opens the default panel: the user wants it. */
  userOpenIntentSeq?: number
  /** False while something else has the conversation's place. */
  present?: boolean
  children: ReactNode
}

/** Knows which panel stands beside a conversation, and whether it does. */
export function RightPanelProvider<Scope>({
  capabilities,
  scope,
  defaultPanelId,
  defaultOpen = false,
  onOpenChange,
  userOpenIntentSeq,
  present = true,
  children,
}: RightPanelProviderProps<Scope>) {
  const { t } = useTranslation()
  const entries = useMemo(() => resolveRightPanelEntries(capabilities, scope, t), [capabilities, scope, t])
  const [activePanelId, setActivePanelId] = useState(defaultPanelId)
  const [isOpen, setIsOpen] = useState(defaultOpen)
  const [isMaximized, setIsMaximized] = useState(false)

  const [followed, setFollowed] = useState(defaultOpen)
  if (followed !== defaultOpen) {
    setFollowed(defaultOpen)
    setIsOpen(defaultOpen)
  }
  const [servedIntent, setServedIntent] = useState(userOpenIntentSeq)
  if (servedIntent !== userOpenIntentSeq) {
    setServedIntent(userOpenIntentSeq)
    setActivePanelId(defaultPanelId)
    setIsOpen(true)
  }

  const active = entries.find((entry) => entry.id === activePanelId && isReady(entry))
  const presentationOpen = present && isOpen && active !== undefined
  const [mounted, setMounted] = useState<MountedInstances>(new Map())
  const nextMounted = updateMountedInstances(mounted, entries, active, presentationOpen)
  if (nextMounted !== mounted) setMounted(nextMounted)

  const latest = useLatest(onOpenChange)
  const actions = useMemo<RightPanelActions>(() => {
    const canOpen = (id: string) => entries.some((entry) => entry.id === id && isReady(entry))
    const show = (isShown: boolean, options: OpenOptions) => {
      setIsOpen(isShown)
      if (!isShown) setIsMaximized(false)
      latest.current?.(isShown, options)
    }
    const requestOpen = (id: string, options: OpenOptions = {}) => {
      setActivePanelId(id)
      show(true, options)
    }
    return {
      canOpen,
      requestOpen,
      tryOpen(id, options) {
        if (!canOpen(id)) return false
        requestOpen(id, options)
        return true
      },
      close: () => show(false, { userInitiated: true }),
      toggleMaximized: () => setIsMaximized((was) => !was),
    }
  }, [entries, latest])

  const state = useMemo<RightPanelState>(
    () => ({
      presentationEnabled: present,
      presentationOpen,
      presentationMaximized: presentationOpen && isMaximized,
      activePanelId,
      defaultPanelId,
      isActive: (id) => presentationOpen && id === activePanelId,
    }),
    [present, presentationOpen, isMaximized, activePanelId, defaultPanelId],
  )
  const render = useMemo(() => ({ entries, mounted: nextMounted, scope }), [entries, nextMounted, scope])
  return (
    <ActionsContext value={actions}>
      <StateContext value={state}>
        <RenderContext value={render}>{children}</RenderContext>
      </StateContext>
    </ActionsContext>
  )
}

/** Null where a conversation has no right pane. */
export const useOptionalRightPanelState = (): RightPanelState | null => use(StateContext)
export const useOptionalRightPanelActions = (): RightPanelActions | null => use(ActionsContext)
export const useRightPanelState = (): RightPanelState => need(use(StateContext))
export const useRightPanelActions = (): RightPanelActions => need(use(ActionsContext))

export function need<Value>(value: Value | null): Value {
  if (value === null) throw new Error('RightPanel must be used within <RightPanelProvider>')
  return value
}
