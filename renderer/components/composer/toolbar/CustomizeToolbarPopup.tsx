import { GripVerticalIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  createPopup,
  Dialog,
  DialogContent,
  DialogHeader,
  DialogTitle,
  type PopupComponentProps,
  ReorderableList,
  Switch,
} from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'
import { tellFailure } from '@renderer/services/tellFailure'

import type { ComposerTool } from '../panel/items'

interface CustomizeToolbarProps extends PopupComponentProps<void> {
  preference: 'chat.input.pinned_tools.chat' | 'chat.input.pinned_tools.agent'
  tools: readonly ComposerTool[]
}

/** Which tools have a button beside the text, and in which order. */
export const CustomizeToolbarPopup = createPopup<void, CustomizeToolbarProps>(CustomizeToolbarDialog)

function CustomizeToolbarDialog({ open, resolve, preference, tools }: CustomizeToolbarProps) {
  const { t } = useTranslation()
  const [pinnedIds, setPinnedIds] = usePreference(preference)
  const [order, setOrder] = useState(() => orderTools(pinnedIds, tools))
  const rows = order.flatMap((id) => tools.find((tool) => tool.id === id) ?? [])
  const pin = (ids: readonly string[]) => {
    if (ids.join() !== pinnedIds.join())
      setPinnedIds([...ids]).catch((error: unknown) => tellFailure(error, 'settings.save_failed'))
  }
  return (
    <Dialog open={open} onOpenChange={(next) => next || resolve()}>
      <DialogContent size="sm" aria-describedby={undefined} data-ui="chat.customize-toolbar">
        <DialogHeader>
          <DialogTitle>{t('chat.input.toolbar.customize')}</DialogTitle>
        </DialogHeader>
        <ReorderableList
          items={rows}
          getId={({ id }) => id}
          nameOf={({ label }) => label}
          onReorder={(moved) => {
            const next = moved.map(({ id }) => id)
            setOrder(next)
            pin(next.filter((id) => pinnedIds.includes(id)))
          }}
          renderItem={({ id, label, icon }) => (
            <div className="flex h-9 items-center gap-2.5 rounded-lg bg-popover px-1 text-sm [&_svg]:size-4">
              <span
                role="img"
                aria-label={t('chat.input.toolbar.drag_handle', { name: label })}
                className="cursor-grab text-muted-foreground"
              >
                <GripVerticalIcon aria-hidden />
              </span>
              {icon}
              <span className="min-w-0 flex-1 truncate">{label}</span>
              <Switch
                size="sm"
                data-tool-toggle-id={id}
                aria-label={label}
                checked={pinnedIds.includes(id)}
                onCheckedChange={(isPinned) =>
                  pin(order.filter((other) => (other === id ? isPinned : pinnedIds.includes(other))))
                }
              />
            </div>
          )}
        />
      </DialogContent>
    </Dialog>
  )
}

/** Those with a button first. */
const orderTools = (pinnedIds: readonly string[], tools: readonly ComposerTool[]): string[] => {
  const ids = tools.map(({ id }) => id)
  const pinned = pinnedIds.filter((id) => ids.includes(id))
  return [...pinned, ...ids.filter((id) => !pinned.includes(id))]
}
