import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

export interface ResourceEditTarget {
  kind: 'assistant' | 'agent'
  id: string
  /** The section of the dialog to show first. */
  initialTab?: string
}

/** Shows the dialog that edits an assistant or agent, from anywhere in the window. */
export const openResourceEditDialog = (target: ResourceEditTarget): void =>
  void EventEmitter.emit(EVENT_NAMES.OPEN_RESOURCE_EDIT_DIALOG, target)
