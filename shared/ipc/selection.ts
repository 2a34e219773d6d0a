import { z } from 'zod'

import type { SelectionActionItem } from '../data/preference'
import { defineRoute, nothing } from './define'

export const selectionRoutes = {
  /** Whether this desktop lets a program read what is selected in another one. */
  'selection.is_supported': defineRoute({ input: nothing, output: z.boolean() }),
  /** Reports the size of the toolbar's content, in whole CSS pixels. */
  'selection.determine_toolbar_size': defineRoute({
    input: z.object({ width: z.int().positive(), height: z.int().positive() }),
    output: nothing,
  }),
  /** Runs an action of the toolbar on the selected text. */
  'selection.process_action': defineRoute({
    input: z.object({ actionId: z.string() }),
    output: nothing,
  }),
  /** The selected text for which the toolbar is shown. */
  'selection.get_text': defineRoute({ input: nothing, output: z.string() }),
  /** Keeps the calling window on top; returns whether the desktop supports it. */
  'selection.pin_action_window': defineRoute({ input: z.boolean(), output: z.boolean() }),
}

export interface SelectionEvents {
  /** The toolbar was shown or hidden. */
  'selection.toolbar_visibility_change': boolean
}

/** Init data of a window that runs an action on selected text. */
export interface SelectionActionInitData {
  /** New each time an action is chosen. */
  runId: string
  actionItem: SelectionActionItem
  selectedText: string
}
