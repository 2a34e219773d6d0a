import { EllipsisIcon } from 'lucide-react'
import type { ReactElement, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, CommandPopupMenu } from '@renderer/command'
import { labelled } from '@renderer/i18n/formats'

import { useResourceListActions } from '../conversation-list/context'
import { GroupHeaderActionButton } from '../conversation-list/headers'
import { ConfirmActionPopup } from '../kit'
import { actionsToCommandMenuExtraItems, type ResolvedAction, runResolvedAction } from './actions'

/** Runs an action, after asking where it wants that. */
async function runAction(
  action: ResolvedAction,
  onAction: (action: ResolvedAction) => unknown,
): Promise<void> {
  if (!action.availability.enabled) return
  const { confirm } = action
  if (!confirm) {
    await onAction(action)
    return
  }
  await ConfirmActionPopup.show({
    title: confirm.title,
    content: confirm.description ?? confirm.content,
    okText: confirm.confirmText,
    cancelText: confirm.cancelText,
    danger: confirm.destructive,
    action: async () => onAction(action),
  })
}

interface ActionMenuProps {
  /** Asked when the menu opens: a row with all its actions at hand would take a while to draw. */
  getActions: () => readonly ResolvedAction[]
  /** Absent: the actions know by themselves. */
  onAction?: (action: ResolvedAction) => unknown
}

const itemsOf = ({ getActions, onAction = runResolvedAction }: ActionMenuProps) =>
  actionsToCommandMenuExtraItems(getActions(), (action) => void runAction(action, onAction))

/** The right-click menu of anything. */
export function ActionContextMenu({
  children,
  ...menu
}: ActionMenuProps & { children: ReactElement<{ 'data-ui'?: string }> }) {
  return (
    <CommandContextMenu location="webcontents.context" getExtraItems={() => itemsOf(menu)}>
      {children}
    </CommandContextMenu>
  )
}

interface ContextMenuProps {
  /** The id of the row's item. */
  itemId: string
  actions?: readonly ResolvedAction[]
  getActions?: () => readonly ResolvedAction[]
  onAction?: (action: ResolvedAction) => unknown
  children: ReactNode
}

/** The right-click menu of a row. */
export function ResourceListActionContextMenu({
  itemId,
  actions,
  getActions,
  onAction,
  children,
}: ContextMenuProps) {
  const { openContextMenu } = useResourceListActions()
  return (
    <ActionContextMenu getActions={getActions ?? (() => actions ?? [])} onAction={onAction}>
      <div className="contents" onContextMenu={() => openContextMenu(itemId)}>
        {children}
      </div>
    </ActionContextMenu>
  )
}

/** The same menu behind a button at the end of the row. */
export function ResourceListMoreButton({ getActions, onAction, name }: ActionMenuProps & { name?: string }) {
  const { t } = useTranslation()
  const label = t('common.more')
  return (
    <CommandPopupMenu
      location="webcontents.context"
      getExtraItems={() => itemsOf({ getActions, onAction })}
      deferActionsUntilClosed
      align="end"
    >
      <GroupHeaderActionButton aria-label={name ? labelled(label, name) : label} title={label}>
        <EllipsisIcon aria-hidden />
      </GroupHeaderActionButton>
    </CommandPopupMenu>
  )
}
