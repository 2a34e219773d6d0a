/** Not read: a formula stands there twice, with its source, and sources have numbers. */
const UNREAD = '.katex-html, annotation, sup[data-citation], [data-footnote-ref]'

/** What stands in a part of a message as one reads it. */
export function readText(part: ParentNode & Node): string {
  if (!part.querySelector(UNREAD)) return part.textContent ?? ''
  const copy = part.cloneNode(true) as typeof part
  for (const element of copy.querySelectorAll(UNREAD)) element.remove()
  return copy.textContent ?? ''
}

const SENTENCES = new Intl.Segmenter(undefined, { granularity: 'sentence' })
const BLOCKS = 'p, li, td, th, h1, h2, h3, h4, h5, h6, [data-index]'

/** The sentence in which something was found. */
export function readSentence(found: Range): string {
  const { parentElement } = found.startContainer
  const block = parentElement!.closest(BLOCKS) ?? parentElement!
  const before = document.createRange()
  before.setStart(block, 0)
  before.setEnd(found.startContainer, found.startOffset)
  const at = readText(before.cloneContents()).length
  const sentence = Array.from(SENTENCES.segment(readText(block))).findLast(({ index }) => index <= at)
  return sentence?.segment.trim() ?? ''
}
