import type { ReactNode } from 'react'

/** A button of a code block's toolbar. */
export interface CodeTool {
  id: string
  /** Quick ones hide behind one button when there are several. */
  type: 'core' | 'quick'
  /** The highest stands first. */
  order: number
  icon: ReactNode
  tooltip?: string
  onClick?: () => void
  visible?: () => boolean
  /** Shown as a menu. */
  children?: CodeTool[]
}

const core = (order: number) => ({ type: 'core', order }) as const
const quick = (order: number) => ({ type: 'quick', order }) as const

const SPECS = {
  copy: core(11),
  download: core(10),
  edit: core(12),
  'view-source': core(12),
  save: core(13),
  expand: core(20),
  'split-view': quick(10),
  run: quick(11),
  wrap: quick(20),
  'copy-image': quick(30),
  'download-svg': quick(31),
  'download-png': quick(32),
  'zoom-in': quick(40),
  'zoom-out': quick(41),
}

export type CodeToolId = keyof typeof SPECS

export const TOOL_SPECS = Object.fromEntries(
  Object.entries(SPECS).map(([id, spec]) => [id, { id, ...spec }]),
) as Record<CodeToolId, Pick<CodeTool, 'id' | 'type' | 'order'>>
