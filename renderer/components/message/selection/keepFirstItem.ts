/** Stands before a copied list; notes leave it out again. */
export const LEAD = 'br[data-lead]'

/**
 * LibreOffice takes the first paragraph of a copy into the one where it is pasted: the first step had no number, and the
 * others that of the one before. This line end keeps them apart; no other program shows it.
 */
export function keepFirstItem(copy: ParentNode): void {
  const first = [...copy.childNodes].find((node) => node.textContent?.trim())
  if (!(first instanceof Element && first.matches('ol, ul'))) return
  const lead = document.createElement('br')
  lead.dataset['lead'] = ''
  lead.style.display = 'none'
  copy.prepend(lead)
}
