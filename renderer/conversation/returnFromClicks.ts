import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { isLooseKey } from '@renderer/components/composer/looseKeys'

const COMPOSER = '[data-ui="chat.composer-core"]'
/** What they open takes the keyboard, or closes without it. */
const OPENERS = '[aria-haspopup], [aria-expanded]'
/** They scroll, lead on from where the click was, or press the same button again. */
const KEYS_OF_PLACE = new Set(
  'ArrowUp ArrowDown ArrowLeft ArrowRight Home End Tab Enter F2 Delete ContextMenu'.split(' ').concat(' '),
)
const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])

let hasInputMethod = false
window.addEventListener('compositionstart', () => (hasInputMethod = true), { capture: true })

/**
 * Input methods get only what is typed into a field, so the letter that leads back to the composer would be missing from its
 * word. Who writes with one is led back by the click already. Keys that are no text still go to where the
 * click was. Answers the function that ends this.
 */
export function returnFromClicks(editor: ComposerEditor): () => void {
  let place: { element: HTMLElement; range: Range | undefined } | undefined
  const goToPlace = () => {
    if (!place) return
    const { element, range } = place
    element.focus({ preventScroll: true })
    getSelection()!.collapse(range?.startContainer ?? null, range?.startOffset)
  }

  const onClick = (event: MouseEvent) => {
    const target = event.target as Element
    if (!hasInputMethod || !event.detail || !isLooseKey(event)) return
    if (target.closest(COMPOSER)) return
    // By then the click has done all that it does, and has ended what was selected.
    setTimeout(() => returnFrom(target))
  }
  const returnFrom = (target: Element) => {
    const element = document.activeElement
    const selection = getSelection()!
    // What was clicked may be gone by then, and the focus with it.
    const isThere = element === document.body || element?.contains(target)
    const isTaken = !(element instanceof HTMLElement && isThere) || element.matches(OPENERS)
    if (isTaken || !selection.isCollapsed) return
    // There is none after a click into what was selected. It follows an answer that is still growing.
    const range = selection.rangeCount > 0 ? selection.getRangeAt(0).cloneRange() : undefined
    editor.focus()
    // It may be covered, or belong to a hidden page.
    if (editor.element.contains(document.activeElement)) place = { element, range }
  }
  const onPress = ({ shiftKey }: PointerEvent) => {
    // What it selects begins at the last click.
    if (shiftKey) goToPlace()
    place = undefined
  }
  const onKey = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey } = event
    if (!place || MODIFIERS.has(key)) return
    const { element } = place
    const isForPlace =
      key.startsWith('Page') ||
      // Who has begun a message sees the cursor in it, and goes on there, or sends it.
      (editor.isEmpty && (KEYS_OF_PLACE.has(key) || (key === 'a' && (ctrlKey || metaKey))))
    if (isForPlace) goToPlace()
    place = undefined
    if (!isForPlace) return
    // The composer doesn't hear of it. What the browser does with a key, it does where the focus is by now.
    event.stopImmediatePropagation()
    if (!element.dispatchEvent(new KeyboardEvent('keydown', event))) event.preventDefault()
  }

  const listening = new AbortController()
  const { signal } = listening
  window.addEventListener('click', onClick, { signal })
  window.addEventListener('pointerdown', onPress, { capture: true, signal })
  window.addEventListener('keydown', onKey, { capture: true, signal })
  return () => listening.abort()
}
