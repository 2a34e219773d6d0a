import type { ReactNode } from 'react'

import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuItemContent,
  ContextMenuTrigger,
} from '@renderer/components/kit'

import type { ImagePreviewItem } from './ImagePreviewImage'

export interface ImagePreviewAction<Context = unknown> {
  id: string
  label: string
  icon: ReactNode
  disabled?: boolean
  /** May take its time, and may fail. */
  onSelect: (item: ImagePreviewItem, context: Context) => unknown
}

export type ImagePreviewActionErrorHandler<Context = unknown> = (
  error: unknown,
  action: ImagePreviewAction<Context>,
  item: ImagePreviewItem,
) => void

/** Runs an action after the press that chose it has been dealt with. */
export function runAction<Context>(
  action: ImagePreviewAction<Context>,
  item: ImagePreviewItem,
  context: Context,
  onActionError?: ImagePreviewActionErrorHandler<Context>,
): void {
  queueMicrotask(async () => {
    try {
      await action.onSelect(item, context)
    } catch (error) {
      onActionError?.(error, action, item)
    }
  })
}

interface ImagePreviewContextMenuProps<Context> {
  actions?: readonly ImagePreviewAction<Context>[]
  item: ImagePreviewItem
  context: Context
  onActionError?: ImagePreviewActionErrorHandler<Context>
  /** What is pressed with the right button. */
  children: ReactNode
}

export function ImagePreviewContextMenu<Context>({
  actions = [],
  item,
  context,
  onActionError,
  children,
}: ImagePreviewContextMenuProps<Context>) {
  if (actions.length === 0) return children
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
      <ContextMenuContent>
        {actions.map((action) => (
          <ContextMenuItem
            key={action.id}
            disabled={action.disabled}
            onSelect={(event) => {
              event.preventDefault()
              runAction(action, item, context, onActionError)
            }}
          >
            <ContextMenuItemContent icon={action.icon}>{action.label}</ContextMenuItemContent>
          </ContextMenuItem>
        ))}
      </ContextMenuContent>
    </ContextMenu>
  )
}
