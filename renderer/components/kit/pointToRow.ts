/** Has screen readers say the row that is chosen in a list while the focus stays in a text. Gives back what ends it. */
export function pointToRow(text: HTMLElement, listId: string, rowId: string | undefined): () => void {
  text.setAttribute('aria-controls', listId)
  if (rowId) text.setAttribute('aria-activedescendant', rowId)
  return () => ['aria-controls', 'aria-activedescendant'].forEach((name) => text.removeAttribute(name))
}
