import type { ComposerNode } from './composerDocument'
import { COMPOSER_TOKEN_NODE_NAME, type ComposerToken, normalizeComposerTokenAttrs } from './composerToken'

/** What the document model needs of a live editor, whatever framework it is made with. Positions are the framework's. */
export interface ComposerEditor {
  getDocument(): ComposerNode
  /** The nodes of a type, in their order. */
  findNodes(type: string): EditorNode[]
  /** With equal ends it is the cursor. */
  getSelection(): EditorRange
  /** In one step, which one undo takes back. The ranges come last first, so that each is still right. */
  deleteRanges(ranges: readonly EditorRange[]): void
}

export interface EditorRange {
  from: number
  to: number
}
export interface EditorNode extends EditorRange {
  attrs: unknown
}

export function removeComposerTokens(
  editor: ComposerEditor,
  shouldRemove: (token: ComposerToken) => boolean,
): void {
  const nodes = editor.findNodes(COMPOSER_TOKEN_NODE_NAME)
  const removed = nodes.filter(({ attrs }) => shouldRemove(normalizeComposerTokenAttrs(attrs)))
  if (removed.length > 0) editor.deleteRanges(removed.toReversed())
}

/** Deletes the node that is selected, or the one before the cursor (`direction` below 0) or behind it. */
export function deleteComposerTokenNearSelection(
  editor: ComposerEditor,
  nodeName: string,
  direction: number,
): boolean {
  const { from, to } = editor.getSelection()
  const node = editor.findNodes(nodeName).find((candidate) => {
    if (from !== to) return candidate.from === from && candidate.to === to
    return direction < 0 ? candidate.to === from : candidate.from === from
  })
  if (node) editor.deleteRanges([node])
  return node !== undefined
}
