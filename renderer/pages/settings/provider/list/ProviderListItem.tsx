import type { Provider } from '@shared/data/provider'
import { CopyPlusIcon, EllipsisIcon, NotebookPenIcon, PencilIcon, Trash2Icon } from 'lucide-react'
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem, CommandPopupMenu } from '@renderer/command'
import { Button, cn } from '@renderer/components/kit'
import { ProviderAvatar } from '@renderer/components/provider'
import { getProviderDisplayName } from '@renderer/hooks/providers'

import { ModelNotesPopup } from './ModelNotesPopup'

/** The same ones for all rows and for good: with its two menus a row takes a while to draw. */
export interface ProviderRowActions {
  select: (providerId: string) => void
  edit: (provider: Provider) => void
  duplicate: (provider: Provider) => void
  remove: (provider: Provider) => void
}

interface ProviderListItemProps {
  provider: Provider
  selected: boolean
  showManagementActions: boolean
  canDuplicate: boolean
  actions: ProviderRowActions
}

/** One service, with its menu behind a right click and a button. */
export const ProviderListItemWithContextMenu = memo(function ProviderListItemWithContextMenu(
  props: ProviderListItemProps,
) {
  const { provider, selected, actions } = props
  const { t } = useTranslation()
  const items = useMenuItems(props)
  const name = getProviderDisplayName(provider)
  // Eighty menus at once would hold up the page.
  const [isNear, setIsNear] = useState(false)
  return (
    <CommandContextMenu location="webcontents.context" extraItems={items}>
      <div
        data-provider={provider.id}
        onPointerEnter={() => setIsNear(true)}
        onFocus={() => setIsNear(true)}
        className={cn(
          'group relative flex h-9 items-center rounded-lg text-sm',
          selected ? 'bg-accent font-medium' : 'hover:bg-accent/60',
        )}
      >
        <button
          type="button"
          aria-current={selected ? 'page' : undefined}
          title={name}
          className="flex h-full min-w-0 flex-1 items-center gap-2.5 rounded-lg pl-2 text-left"
          onClick={() => actions.select(provider.id)}
        >
          <ProviderAvatar provider={provider} size={22} displayContext="provider-list" className="border" />
          <span className={cn('min-w-0 flex-1 truncate', !provider.isEnabled && 'text-muted-foreground')}>
            {name}
          </span>
        </button>
        {provider.isEnabled && (
          <span
            role="img"
            aria-label={t('common.enabled')}
            className="mx-3 size-1.5 shrink-0 rounded-full bg-primary group-focus-within:hidden group-hover:hidden"
          />
        )}
        {isNear && (
          <CommandPopupMenu
            location="webcontents.context"
            extraItems={items}
            deferActionsUntilClosed
            align="end"
          >
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label={`${t('common.more')}: ${name}`}
              className="mr-1 hidden size-6 group-focus-within:flex group-hover:flex data-[state=open]:flex"
            >
              <EllipsisIcon aria-hidden />
            </Button>
          </CommandPopupMenu>
        )}
      </div>
    </CommandContextMenu>
  )
})

function useMenuItems({
  provider,
  showManagementActions,
  canDuplicate,
  actions,
}: ProviderListItemProps): CommandMenuExtraItem[] {
  const { t } = useTranslation()
  const items: (CommandMenuExtraItem | false)[] = [
    showManagementActions && {
      type: 'item',
      id: 'edit',
      label: t('common.edit'),
      icon: <PencilIcon aria-hidden />,
      onSelect: () => actions.edit(provider),
    },
    canDuplicate && {
      type: 'item',
      id: 'duplicate',
      label: t('settings.provider.duplicate.menu_label'),
      icon: <CopyPlusIcon aria-hidden />,
      onSelect: () => actions.duplicate(provider),
    },
    {
      type: 'item',
      id: 'notes',
      label: t('settings.provider.notes.title'),
      icon: <NotebookPenIcon aria-hidden />,
      onSelect: () => void ModelNotesPopup.show({ providerId: provider.id }),
    },
    showManagementActions && {
      type: 'item',
      id: 'delete',
      label: t('common.delete'),
      icon: <Trash2Icon aria-hidden />,
      destructive: true,
      onSelect: () => actions.remove(provider),
    },
  ]
  return items.filter((item) => item !== false)
}
