import type { MouseEvent } from 'react'

/** Three clicks select a paragraph. The browser takes the parts of a formula for its borders. */
export function selectParagraph({ detail, target }: MouseEvent) {
  const selection = getSelection()
  const paragraph = detail === 3 && (target as Element).closest('p, li, td, th, h1, h2, h3, h4, h5, h6')
  if (!paragraph || !selection?.rangeCount || !paragraph.querySelector('.katex')) return
  const range = selection.getRangeAt(0)
  // Who held the button and went on has chosen more.
  if (!paragraph.contains(range.startContainer)) return
  const inner = paragraph.querySelector(':scope > :is(ul, ol)')
  selection.setBaseAndExtent(
    paragraph,
    0,
    paragraph,
    inner ? [...paragraph.childNodes].indexOf(inner) : paragraph.childNodes.length,
  )
}
