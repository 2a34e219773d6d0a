interface OpenEditor {
  element: HTMLElement
  destroy: () => void
}

const open = new Set<OpenEditor>()

/**
 * For an editor that lives outside of the component that shows it. A page that is closed while it is hidden says nothing
 * any more, so the next editor clears up behind it. Answers the function that shows the editor in its place.
 */
export function openEditor(element: HTMLElement, destroy: () => void): (host: HTMLElement) => void {
  for (const other of open) {
    if (other.element.isConnected) continue
    open.delete(other)
    other.destroy()
  }
  const editor = { element, destroy }
  return (host) => {
    open.add(editor) // One that was closed may be shown again.
    host.append(element)
  }
}
