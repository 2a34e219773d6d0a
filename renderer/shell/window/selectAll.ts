/**
 * "Select all" takes the text in which somebody has clicked, if that is marked by `data-select-all`: around it stand the names
 * of buttons and other conversations. Who has just opened a note in the list means its text as well.
 */
export function selectWhatIsRead(): void {
  let text: HTMLElement | null = null
  let aroundList: EventTarget[] = []
  // What lay under the pointer may be gone by then, as in a long conversation that was scrolled.
  const remember = (event: Event) => {
    const clicked = event.target as Element
    text = clicked.closest<HTMLElement>('[data-select-all]')
    aroundList = clicked.closest('[role="tree"]') ? event.composedPath() : []
  }
  window.addEventListener('pointerdown', remember, { capture: true })
  window.addEventListener('selectstart', (event) => {
    // What the mouse selects begins at what lies under it, and all of a page at the body, whatever key the keyboard has for it.
    if (event.target !== document.body) return
    const shown = text ?? findNearest(aroundList)
    if (!shown?.checkVisibility()) return
    event.preventDefault()
    // Only there does an editor know what is selected in it.
    if (shown.isContentEditable) shown.focus()
    getSelection()!.selectAllChildren(shown)
  })
}

/** The text that was opened: the list may have made room for it. */
function findNearest(places: readonly EventTarget[]): HTMLElement | undefined {
  for (const place of places) {
    const texts =
      place instanceof Element && place.isConnected
        ? place.querySelectorAll<HTMLElement>('[data-select-all]')
        : []
    const shown = [...texts].find((each) => each.checkVisibility())
    if (shown) return shown
  }
  return undefined
}
