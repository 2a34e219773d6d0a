import { SelectionFilterMode, SelectionTriggerMode } from '@shared/data/preference'

/**
 * Programs in which nobody wants a toolbar at each movement of the mouse: where what is selected is no text, and ours, where
 * it would cover the text and the buttons for it.
 */
const SELECTION_PREDEFINED_BLACKLIST: readonly string[] = ['finder', 'screenshot', 'nautilus', 'vorelith']

export interface ProgramFilter {
  triggerMode: SelectionTriggerMode
  filterMode: SelectionFilterMode
  /** Parts of program names, in lower case. */
  filterList: readonly string[]
}

/** Whether a text that was selected in this program counts. A program without a name always does. */
export function isWatched(
  programName: string,
  { triggerMode, filterMode, filterList }: ProgramFilter,
): boolean {
  const name = programName.toLowerCase()
  const isIn = (list: readonly string[]) => list.some((entry) => name.includes(entry))
  if (!name) return true
  if (filterMode === SelectionFilterMode.Whitelist) return isIn(filterList)
  // Who asks for the toolbar by a key means it.
  if (triggerMode === SelectionTriggerMode.Selected && isIn(SELECTION_PREDEFINED_BLACKLIST)) return false
  return filterMode === SelectionFilterMode.Default || !isIn(filterList)
}
