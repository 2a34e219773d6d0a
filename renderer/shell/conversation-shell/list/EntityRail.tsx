import type { Anchor } from '@shared/data/api/order'
import { BotIcon, SquarePenIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import type { ResolvedAction } from '@renderer/components/action-menus'
import { type EntityRailItem, ResourceEntityRail, ResourceList } from '@renderer/components/conversation-list'
import type { DropPayload } from '@renderer/components/grouped-list'
import { labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { findLatestUpdated } from '../untouched'

/** Stands for the conversations whose assistant or agent is gone. */
export const UNLINKED_ENTITY_ID = 'unlinked'

interface EntityRailProps {
  kind: 'assistant' | 'agent'
  label: string
  /** In the user's order, the pinned ones first. */
  items: readonly EntityRailItem[]
  /** Some conversations have none of them. */
  unlinked?: { name: string; tooltip?: string }
  activeId: string | undefined
  onOpen: (id: string) => void
  newLabel: string
  onNew: (id: string) => unknown
  getActions: (id: string) => readonly ResolvedAction[]
  onMove: (id: string, anchor: Anchor) => Promise<unknown>
  isGrouped?: boolean
  headerActions?: ReactNode
}

/** The assistants or agents, in the layout that has their conversations at the right. */
export function EntityRail(props: EntityRailProps) {
  const { kind, label, items, unlinked, activeId, onOpen, newLabel, onNew, getActions, onMove } = props
  const { t } = useTranslation()
  const rows: EntityRailItem[] = items.map((item) => ({
    ...item,
    trailingAction: (
      <ResourceList.GroupHeaderActionButton
        aria-label={labelled(newLabel, item.name)}
        title={newLabel}
        onClick={() => onNew(item.id)}
      >
        <SquarePenIcon aria-hidden />
      </ResourceList.GroupHeaderActionButton>
    ),
  }))
  if (unlinked) {
    rows.push({
      ...unlinked,
      id: UNLINKED_ENTITY_ID,
      icon: <BotIcon aria-hidden size={16} className="text-icon" />,
      reorderable: false,
    })
  }
  const drop = (payload: DropPayload) => {
    if (payload.type !== 'item' || payload.overType !== 'item') return
    const { activeId: movedId, overId, position } = payload
    onMove(movedId, position === 'before' ? { before: overId } : { after: overId }).catch((error: unknown) =>
      tellFailure(error, 'assistants.reorder.error.failed'),
    )
  }
  return (
    <nav aria-label={label} className="group/list h-full">
      <ResourceEntityRail
        variant={kind}
        items={rows}
        selectedId={activeId}
        isGrouped={props.isGrouped}
        onSelect={onOpen}
        ariaLabel={label}
        getActions={({ id }) => (id === UNLINKED_ENTITY_ID ? [] : getActions(id))}
        draggable={!props.isGrouped}
        canDragItem={({ reorderable, pinned }) => reorderable !== false && !pinned}
        canDropItem={({ overId }) => overId !== UNLINKED_ENTITY_ID}
        onMove={drop}
        header={
          <div className="flex h-(--navbar-height) shrink-0 items-center gap-0.5 px-2.5">
            <ResourceList.Search aria-label={t('common.search')} placeholder={label} />
            {props.headerActions}
          </div>
        }
      />
    </nav>
  )
}

interface ListsOptions<Item> {
  position: 'left' | 'right'
  items: readonly Item[]
  active: Item | undefined
  /** Its assistant or agent. */
  entityOf: (item: Item) => string
  onOpen: (id: string) => void
  onNew: (entityId: string) => unknown
  renderList: (items: readonly Item[]) => ReactNode
  renderRail: (rail: { activeId: string | undefined; onOpen: (entityId: string) => void }) => ReactNode
}

/** The conversations at the left; or, where the user wants it so, who leads them there and they at the right. */
export function arrangeConversationLists<Item extends { id: string; updatedAt?: string }>({
  position,
  items,
  active,
  entityOf,
  onOpen,
  onNew,
  renderList,
  renderRail,
}: ListsOptions<Item>): { list: ReactNode; resourcePane?: ReactNode } {
  if (position === 'left') return { list: renderList(items) }
  const activeId = active && entityOf(active)
  const itemsOf = (id: string | undefined) => items.filter((item) => entityOf(item) === id)
  return {
    list: renderRail({
      activeId,
      onOpen(id) {
        const latest = findLatestUpdated(itemsOf(id))
        if (latest) onOpen(latest.id)
        else onNew(id)
      },
    }),
    resourcePane: renderList(itemsOf(activeId)),
  }
}
