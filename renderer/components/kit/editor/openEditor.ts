interface OpenEditor {
  element: HTMLElement
  destroy: () => void
}

const open = new Set<OpenEditor>()

/**
 * Registers an editor that outlives the component showing it, and returns the function that mounts it. A page that is
 * closed while hidden runs no cleanup, so each call destroys the editors that are no longer in the document.
 */
export function openEditor(element: HTMLElement, destroy: () => void): (host: HTMLElement) => void {
  for (const other of open) {
    if (other.element.isConnected) continue
    open.delete(other)
    other.destroy()
  }
  const editor = { element, destroy }
  return (host) => {
    open.add(editor) // Each time, since the loop above may have removed it.
    host.append(element)
  }
}
