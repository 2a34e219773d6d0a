import { z } from 'zod'

import type { SelectionActionItem } from '../data/preference'
import { defineRoute, nothing } from './define'

export const selectionRoutes = {
  /** Whether this desktop lets a program read what is selected in another one. */
  'selection.is_supported': defineRoute({ input: nothing, output: z.boolean() }),
  /** How large the toolbar is with all it shows, in whole pixels of its page. */
  'selection.determine_toolbar_size': defineRoute({
    input: z.object({ width: z.int().positive(), height: z.int().positive() }),
    output: nothing,
  }),
  /** Does what an action of the toolbar says with the selected text. */
  'selection.process_action': defineRoute({
    input: z.object({ actionId: z.string() }),
    output: nothing,
  }),
  /** The text beside which the toolbar stands. */
  'selection.get_text': defineRoute({ input: nothing, output: z.string() }),
  /** Keeps the calling window above all others; answers whether the desktop could do it. */
  'selection.pin_action_window': defineRoute({ input: z.boolean(), output: z.boolean() }),
}

export interface SelectionEvents {
  /** The toolbar was shown or hidden. */
  'selection.toolbar_visibility_change': boolean
}

/** What a window for an action gets to work on. */
export interface SelectionActionInitData {
  /** Another one for each time that an action is chosen. */
  runId: string
  actionItem: SelectionActionItem
  selectedText: string
}
