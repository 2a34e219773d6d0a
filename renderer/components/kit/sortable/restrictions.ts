import type { ClientRect, Modifier } from '@dnd-kit/core'
import { clamp } from '@shared/utils/clamp'

export interface SortableRestrictions {
  /** Lets items be dragged only in the direction of the list. */
  axis?: boolean
  /** Keeps a dragged item inside the nearest scroll container. */
  scrollableAncestor?: boolean
  windowEdges?: boolean
}

type Transform = Parameters<Modifier>[0]['transform']

function keepWithin(transform: Transform, item: ClientRect, box: ClientRect): Transform {
  return {
    ...transform,
    x: clamp(transform.x, box.left - item.left, box.right - item.right),
    y: clamp(transform.y, box.top - item.top, box.bottom - item.bottom),
  }
}

const alongColumn: Modifier = ({ transform }) => ({ ...transform, x: 0 })
const alongRow: Modifier = ({ transform }) => ({ ...transform, y: 0 })

const withinScroller: Modifier = ({ transform, draggingNodeRect, scrollableAncestorRects }) => {
  const box = scrollableAncestorRects[0]
  return draggingNodeRect && box ? keepWithin(transform, draggingNodeRect, box) : transform
}

const withinWindow: Modifier = ({ transform, draggingNodeRect, windowRect }) =>
  draggingNodeRect && windowRect ? keepWithin(transform, draggingNodeRect, windowRect) : transform

export function modifiersFor(
  { axis, scrollableAncestor, windowEdges }: SortableRestrictions,
  horizontal: boolean,
): Modifier[] {
  return [
    ...(axis ? [horizontal ? alongRow : alongColumn] : []),
    ...(scrollableAncestor ? [withinScroller] : []),
    ...(windowEdges ? [withinWindow] : []),
  ]
}
