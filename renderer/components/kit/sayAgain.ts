/** Until screen readers have noticed a change of the page. */
const NOTICED_MS = 200

/**
 * Screen readers stay silent about a field that gets the keyboard in the very moment in which the control goes that led to
 * it, and take what is typed for their own commands. So they are sent beside it a little later, and come back to it. The
 * focus itself doesn't move.
 */
export async function sayAgain(field: HTMLElement): Promise<void> {
  if (!field.matches('input, textarea, [contenteditable=true], [role=combobox]')) return
  await delay(NOTICED_MS)
  if (document.activeElement !== field || field.hasAttribute('aria-activedescendant')) return
  const beside = document.createElement('span')
  beside.id = 'beside-the-keyboard'
  document.body.append(beside)
  const names = ['aria-controls', 'aria-activedescendant'].filter((name) => !field.hasAttribute(name))
  names.forEach((name) => field.setAttribute(name, beside.id))
  await delay(NOTICED_MS)
  for (const name of names) if (field.getAttribute(name) === beside.id) field.removeAttribute(name)
  await delay(NOTICED_MS)
  beside.remove()
}

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
