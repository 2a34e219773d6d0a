import { getKnowledgeItemDisplayTitle, type KnowledgeItem } from '@shared/data/knowledge'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'
import { formatDay } from '@renderer/i18n/formats'

import { RowActionsMenu } from '../RowActionsMenu'
import { ItemIcon } from './ItemIcon'
import { ItemStatusBadge } from './ItemStatusBadge'
import { explainItemError, getItemOrigin } from './itemViews'

interface ItemRowProps {
  item: KnowledgeItem
  getMenu: () => CommandMenuExtraItem[]
  onOpen: () => void
}

export function ItemRow({ item, getMenu, onOpen }: ItemRowProps) {
  const { t } = useTranslation()
  const title = getKnowledgeItemDisplayTitle(item)
  const origin = getItemOrigin(item)
  const date = formatDay(item.createdAt)
  return (
    <CommandContextMenu location="webcontents.context" getExtraItems={getMenu}>
      <div
        data-item={item.id}
        className="group/row flex min-h-12 items-center gap-3 rounded-lg px-3 py-1.5 hover:bg-accent"
      >
        <ItemIcon type={item.type} title={title} />
        <button type="button" className="flex min-w-0 flex-1 flex-col text-left text-sm" onClick={onOpen}>
          <span dir="auto" title={title} className="w-full truncate">
            {title}
          </span>
          {item.error ? (
            <span title={item.error} className="line-clamp-3 w-full text-xs wrap-anywhere text-destructive">
              {explainItemError(item, item.error, t)}
            </span>
          ) : (
            origin && (
              <span dir="ltr" title={origin} className="w-full truncate text-xs text-muted-foreground">
                {origin}
              </span>
            )
          )}
        </button>
        <ItemStatusBadge item={item} />
        <span className="shrink-0 text-xs text-muted-foreground @max-lg/detail:hidden">{date}</span>
        <RowActionsMenu name={title} getItems={getMenu} />
      </div>
    </CommandContextMenu>
  )
}
