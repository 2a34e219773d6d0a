import type { Node } from '@tiptap/pm/model'

export interface OutlineHeading {
  /** The "data-toc-id" of its element. */
  id: string
  level: number
  /** Its number among those of its level, since the last one above that level. */
  itemIndex: number
  textContent: string
  pos: number
  node: Node
}

export interface OutlineItem extends OutlineHeading {
  /** Where the reader is. */
  isActive: boolean
  isScrolledOver: boolean
}
