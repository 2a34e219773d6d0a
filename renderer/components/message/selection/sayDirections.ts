import { beginsAtRight } from '@shared/utils/beginsAtRight'

const BLOCKS = 'p, h1, h2, h3, h4, h5, h6, ul, ol, li, blockquote, table, th, td, pre'

/** Pages find the direction of a text by themselves. Word processors and mails take all for English that says nothing. */
export function sayDirections(copy: ParentNode): void {
  for (const block of copy.querySelectorAll(BLOCKS)) {
    const text = block.textContent
    const frame = block.parentElement?.closest('[dir]')?.getAttribute('dir')
    if (block.tagName !== 'PRE' && beginsAtRight(text)) block.setAttribute('dir', 'rtl')
    else if (frame === 'rtl' && /\p{L}/u.test(text)) block.setAttribute('dir', 'ltr')
    else block.removeAttribute('dir')
  }
}
