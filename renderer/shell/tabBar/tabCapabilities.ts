import type { TabRecord } from '@shared/data/cache'

/** The strip that a tab stands in. */
interface TabCapabilityContext {
  /** Whether tabs may move into a window of their own. */
  canDetach: boolean
  pinnedCount: number
  normalCount: number
  /** The tab's place among the tabs that aren't pinned. */
  normalIndex?: number
}

export interface TabCapabilities {
  menu: boolean
  reorder: boolean
  togglePin: boolean
  detach: boolean
  close: boolean
  closeOthers: boolean
  closeToRight: boolean
}

/** What can be done with a tab. Closing several spares the pinned ones. */
export function getTabCapabilities(
  { isPinned }: Pick<TabRecord, 'isPinned'>,
  { canDetach, pinnedCount, normalCount, normalIndex }: TabCapabilityContext,
): TabCapabilities {
  const always = { menu: true, togglePin: true, detach: canDetach, close: true }
  if (isPinned) {
    return {
      ...always,
      reorder: pinnedCount > 1,
      closeOthers: normalCount > 0,
      closeToRight: normalCount > 0,
    }
  }
  return {
    ...always,
    reorder: normalCount > 1,
    closeOthers: normalCount > 1,
    closeToRight: normalIndex !== undefined && normalIndex < normalCount - 1,
  }
}
