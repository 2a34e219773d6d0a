import type { TFunction } from 'i18next'
import type { ReactNode } from 'react'

/** A panel as it is for one conversation. */
interface RightPanelInstance {
  id: string
  /** Another one begins anew. */
  instanceKey: string
  title: string
  /** "unavailable": can't be shown, and loses what it held. */
  readiness?: 'ready' | 'unavailable'
  /** "content": the panel draws its own header. */
  headerMode?: 'content'
  canMaximize?: boolean
}

interface RightPanelProps<Scope> {
  active: boolean
  panelId: string
  scope: Scope
}

type Panel<Scope> = (props: RightPanelProps<Scope>) => ReactNode

/** One kind of panel; `resolve` answers null where there is none. A page lists those that it has. */
export interface RightPanelCapability<Scope> {
  resolve: (scope: Scope, t: TFunction) => RightPanelInstance | null
  component: Panel<Scope>
}

export interface RightPanelEntry<Scope> extends RightPanelInstance {
  component: Panel<Scope>
}

export const isReady = ({ readiness }: RightPanelInstance): boolean => readiness !== 'unavailable'

export function resolveRightPanelEntries<Scope>(
  capabilities: readonly RightPanelCapability<Scope>[],
  scope: Scope,
  t: TFunction,
): RightPanelEntry<Scope>[] {
  const entries = capabilities.flatMap(({ resolve, component }) => {
    const instance = resolve(scope, t)
    return instance ? [{ ...instance, component }] : []
  })
  const double = entries.find(({ id }, index) => entries.findIndex((other) => other.id === id) !== index)
  if (double) throw new Error(`Duplicate right-panel id: ${double.id}`)
  return entries
}

/** The instance that is mounted of each panel. */
export type MountedInstances = ReadonlyMap<string, string>

/** Keeps what was shown and can still be, and adds what is shown now. Answers the same map when that is all. */
export function updateMountedInstances(
  current: MountedInstances,
  entries: readonly RightPanelInstance[],
  active: RightPanelInstance | undefined,
  isOpen: boolean,
): MountedInstances {
  const kept = entries.filter((entry) => isReady(entry) && current.get(entry.id) === entry.instanceKey)
  const isNew = isOpen && active !== undefined && isReady(active) && !kept.includes(active)
  if (!isNew && kept.length === current.size) return current
  return new Map([...kept, ...(isNew ? [active] : [])].map(({ id, instanceKey }) => [id, instanceKey]))
}
