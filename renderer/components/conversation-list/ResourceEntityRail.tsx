import { type ReactNode, useCallback, useMemo } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

import { ResourceListActionContextMenu, ResourceListMoreButton, type ResolvedAction } from '../action-menus'
import { cn } from '../kit'
import { Body, type BodyProps } from './Body'
import {
  type EntityRailItem,
  getEntityRailTrailingActionPaddingClassName,
  sortEntityRailItemsForGroupGrouping,
  toEntityRailSectionId,
} from './entityRail'
import { Frame } from './headers'
import { Item, ItemActions, ItemLeadingSlot, ItemTitle } from './Item'
import { ResourceListProvider, type ResourceListProviderProps } from './ResourceListProvider'

interface RowActions {
  getActions?: (item: EntityRailItem) => readonly ResolvedAction[]
}

interface ResourceEntityRailProps
  extends
    RowActions,
    Pick<ResourceListProviderProps<EntityRailItem>, 'variant' | 'selectedId' | 'status' | 'revealRequest'>,
    Omit<BodyProps<EntityRailItem>, 'renderItem'> {
  items: readonly EntityRailItem[]
  onSelect: (itemId: string) => void
  /** Puts the entities under the names of their groups. */
  isGrouped?: boolean
  header?: ReactNode
}

const idOf = ({ id }: EntityRailItem) => id
const nameOf = ({ name }: EntityRailItem) => name
const groupOf = ({ groupId, groupName, pinned }: EntityRailItem) =>
  groupId === undefined || pinned ? null : { id: toEntityRailSectionId(groupId), label: groupName ?? '' }

/** The assistants or agents beside their conversations. */
export function ResourceEntityRail({
  items,
  onSelect,
  getActions,
  isGrouped = false,
  header,
  variant,
  selectedId,
  status,
  revealRequest,
  ...body
}: ResourceEntityRailProps) {
  const ordered = useMemo(
    () => (isGrouped ? sortEntityRailItemsForGroupGrouping(items) : items),
    [items, isGrouped],
  )
  const latest = useLatest({ getActions })
  const renderItem = useCallback(
    (item: EntityRailItem) => <EntityRailRow item={item} {...latest.current} />,
    [latest],
  )
  return (
    <ResourceListProvider
      variant={variant}
      items={ordered}
      getItemId={idOf}
      getItemLabel={nameOf}
      groupBy={isGrouped ? groupOf : undefined}
      selectedId={selectedId}
      status={status}
      revealRequest={revealRequest}
      onSelectItem={onSelect}
    >
      <Frame>
        {header}
        <Body {...body} renderItem={renderItem} />
      </Frame>
    </ResourceListProvider>
  )
}

function EntityRailRow({ item, getActions }: RowActions & { item: EntityRailItem }) {
  const { id, name, icon, tooltip, trailingAction } = item
  const actions = getActions?.(item) ?? []
  const read = () => getActions?.(item) ?? []
  const hasMenu = actions.some(({ availability }) => availability.visible)
  const buttons = Number(hasMenu) + Number(Boolean(trailingAction))
  const row = (
    <Item item={item} tooltip={tooltip} data-testid="resource-entity-rail-row">
      <ItemLeadingSlot className="size-6">{icon}</ItemLeadingSlot>
      <ItemTitle
        title={tooltip ? undefined : name}
        className={cn(getEntityRailTrailingActionPaddingClassName(buttons))}
      >
        {name}
      </ItemTitle>
      {buttons > 0 && (
        <ItemActions>
          {hasMenu && <ResourceListMoreButton getActions={read} name={name} />}
          {trailingAction}
        </ItemActions>
      )}
    </Item>
  )
  if (!actions.length) return row
  return (
    <ResourceListActionContextMenu key={id} itemId={id} getActions={read}>
      {row}
    </ResourceListActionContextMenu>
  )
}
