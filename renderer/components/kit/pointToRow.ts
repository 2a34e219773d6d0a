/**
 * Makes screen readers announce the selected row of a list while the focus stays in a text. Returns the function that
 * undoes it.
 */
export function pointToRow(text: HTMLElement, listId: string, rowId: string | undefined): () => void {
  text.setAttribute('aria-controls', listId)
  if (rowId) text.setAttribute('aria-activedescendant', rowId)
  return () => ['aria-controls', 'aria-activedescendant'].forEach((name) => text.removeAttribute(name))
}
