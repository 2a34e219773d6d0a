/**
 * "Select all" takes the text in which somebody has clicked, if that is marked by `data-select-all`: around it stand the names
 * of buttons and other conversations. Who has just opened a note in the list means its text as well.
 */
export function selectWhatIsRead(): void {
  let text: HTMLElement | null = null
  let isFromList = false
  // What lay under the pointer may be gone by then, as in a long conversation that was scrolled.
  const remember = ({ target }: Event) => {
    text = (target as Element).closest<HTMLElement>('[data-select-all]')
    isFromList = !!(target as Element).closest('[role="tree"]')
  }
  window.addEventListener('pointerdown', remember, { capture: true })
  window.addEventListener('selectstart', (event) => {
    // What the mouse selects begins at what lies under it, and all of a page at the body, whatever key the keyboard has for it.
    if (event.target !== document.body) return
    const shown = isFromList ? findShown() : text
    if (!shown?.checkVisibility()) return
    event.preventDefault()
    // Only there does an editor know what is selected in it.
    if (shown.isContentEditable) shown.focus()
    getSelection()!.selectAllChildren(shown)
  })
}

const findShown = (): HTMLElement | undefined =>
  [...document.querySelectorAll<HTMLElement>('[data-select-all]')].find((text) => text.checkVisibility())
