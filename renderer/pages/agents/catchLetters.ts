import { isLooseKey } from '@renderer/components/composer/looseKeys'

/** Gathers what is written before there is a field for it; the function that it answers ends this, and has the text. */
export function catchLetters(): () => string {
  let text = ''
  const take = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey } = event
    if (!isLooseKey(event) || ctrlKey || metaKey || altKey) return
    if (key === 'Backspace') text = text.slice(0, -1)
    else if (key.length === 1) text += key
    else return
    event.preventDefault()
  }
  window.addEventListener('keydown', take, { capture: true })
  return () => {
    window.removeEventListener('keydown', take, { capture: true })
    return text
  }
}
