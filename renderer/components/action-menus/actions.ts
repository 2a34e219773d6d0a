import type { ReactNode } from 'react'

import type { CommandMenuExtraItem } from '@renderer/command'

interface ActionAvailability {
  visible: boolean
  enabled: boolean
  /** Why not. */
  reason?: string
}

interface ActionConfirm {
  title: ReactNode
  description?: ReactNode
  content?: ReactNode
  confirmText?: ReactNode
  cancelText?: ReactNode
  destructive?: boolean
}

/** One entry of the menu of a row or a group header. */
export interface ResolvedAction {
  id: string
  label: string
  icon?: ReactNode
  order: number
  danger: boolean
  availability: ActionAvailability
  /** Make a submenu. */
  children: readonly ResolvedAction[]
  /** Entries of different groups stand apart. */
  group?: string
  shortcut?: string
  confirm?: ActionConfirm
  /** Without it whoever shows the menu knows what to do. */
  run?: () => unknown
}

export const runResolvedAction = ({ run }: ResolvedAction): unknown => run?.()

/** An action that a menu shows and that can be used, unless told otherwise. */
export const createAction = (
  action: Pick<ResolvedAction, 'id' | 'label'> & Partial<ResolvedAction>,
): ResolvedAction => ({
  order: 0,
  danger: false,
  availability: { visible: true, enabled: true },
  children: [],
  ...action,
})

type AvailabilityInput = boolean | Partial<ActionAvailability> | undefined

export function normalizeAvailability(input?: AvailabilityInput): ActionAvailability {
  if (input === false) return { visible: false, enabled: false }
  if (input === undefined || input === true) return { visible: true, enabled: true }
  const { visible = true, enabled = true, reason } = input
  return { visible, enabled: visible && enabled, ...(reason && { reason }) }
}

/** The actions as menus take them, with a line between the groups. */
export function actionsToCommandMenuExtraItems(
  actions: readonly ResolvedAction[],
  run: (action: ResolvedAction) => void,
): CommandMenuExtraItem[] {
  const visible = actions.filter(({ availability }) => availability.visible)
  return visible.flatMap((action, index) => {
    const { id, label, icon, availability, children } = action
    const common = { id, label, icon, enabled: availability.enabled, description: availability.reason }
    const item: CommandMenuExtraItem = children.length
      ? { type: 'submenu', ...common, children: actionsToCommandMenuExtraItems(children, run) }
      : {
          type: 'item',
          ...common,
          destructive: action.danger,
          shortcutLabel: action.shortcut,
          onSelect: () => run(action),
        }
    const isApart = index > 0 && action.group !== visible[index - 1]!.group
    return isApart ? [{ type: 'separator' }, item] : [item]
  })
}
