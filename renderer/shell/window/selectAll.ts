/**
 * "Select all" takes the text in which somebody has clicked, if that is marked by `data-select-all`: around it stand the names
 * of buttons and other conversations.
 */
export function selectWhatIsRead(): void {
  let pressed: Element | undefined
  window.addEventListener('pointerdown', ({ target }) => (pressed = target as Element), { capture: true })
  window.addEventListener('selectstart', (event) => {
    // What the mouse selects begins at what lies under it, and all of a page at the body, whatever key the keyboard has for it.
    if (event.target !== document.body) return
    const text = pressed?.closest('[data-select-all]')
    if (!text?.checkVisibility()) return
    event.preventDefault()
    getSelection()!.selectAllChildren(text)
  })
}
