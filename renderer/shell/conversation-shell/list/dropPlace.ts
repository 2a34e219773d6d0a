import type { Anchor } from '@shared/data/api/order'

import type { ItemDropPayload } from '@renderer/components/grouped-list'

interface Place {
  /** Stands where it was dropped, until the store has answered with another. */
  orderKey: string
  anchor: Anchor
}

/** Where a dropped conversation comes to stand among the others of its group, which are in their order. */
export function findDropPlace(
  others: readonly { id: string; orderKey: string }[],
  { overId, overType, position }: Pick<ItemDropPayload, 'overId' | 'overType' | 'position'>,
): Place {
  const over = overType === 'item' ? others.findIndex(({ id }) => id === overId) : -1
  // Over a header: to the end.
  const place = over < 0 ? others.length : position === 'before' ? over : over + 1
  const [previous, next] = [others[place - 1], others[place]]
  return {
    // Any key between those of its neighbours will do.
    orderKey: previous ? `${previous.orderKey}\u0001` : '',
    anchor: previous ? { after: previous.id } : next ? { before: next.id } : { position: 'last' },
  }
}
