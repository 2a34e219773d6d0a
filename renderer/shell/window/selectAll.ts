/**
 * "Select all" takes the text in which somebody has clicked, if that is marked by `data-select-all`: around it stand the names
 * of buttons and other conversations.
 */
export function selectWhatIsRead(): void {
  let text: Element | null = null
  // What lay under the pointer may be gone by then, as in a long conversation that was scrolled.
  const remember = ({ target }: Event) => (text = (target as Element).closest('[data-select-all]'))
  window.addEventListener('pointerdown', remember, { capture: true })
  window.addEventListener('selectstart', (event) => {
    // What the mouse selects begins at what lies under it, and all of a page at the body, whatever key the keyboard has for it.
    if (event.target !== document.body || !text?.checkVisibility()) return
    event.preventDefault()
    getSelection()!.selectAllChildren(text)
  })
}
