import { findRangesInScope, type SearchOptions } from '@renderer/components/message/find'

import { layOut } from '../scroll/layOut'
import type { SearchMatch } from './messageSearch'

const MATCHES_HIGHLIGHT = 'message-list-matches'
const CURRENT_HIGHLIGHT = 'message-list-current-match'
/** What is drawn for the eye alone, written twice, or said about code. */
const SKIPPED =
  'script, style, button, figcaption, .line-number, [aria-hidden=true], .katex-mathml, .formula-source'

const filterFor =
  (skipped: string): NodeFilter =>
  (node) =>
    node.parentElement?.closest(skipped) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT
const filter = filterFor(SKIPPED)
const filterWithoutCode = filterFor(`${SKIPPED}, .code-block`)

const findPart = (scope: Element, partId: string) =>
  scope.querySelector(`[data-message-part-id="${CSS.escape(partId)}"]`)

/** The place of a match in the page, or the line of code in which it will be as soon as that is drawn. */
export function findMatch(
  scope: Element,
  match: SearchMatch,
  query: string,
  options: SearchOptions,
): Range | UndrawnLine | undefined {
  // The first of several answers that has it and is shown.
  if (match.type === 'message-group')
    return match.partIds
      .map((partId) => findPart(scope, partId))
      .flatMap((part) => (part ? findRangesInScope(part, query, options, filter) : []))[0]
  const part = findPart(scope, match.partId)
  if (!part) return undefined
  const { occurrence, code } = match.place
  if (!code) return findRangesInScope(part, query, options, filterWithoutCode)[occurrence]
  const block = part.querySelector(`.code-block[data-code-block-id^="${code.block}-"]`)
  const line = block?.querySelector(`[data-index="${code.line}"]`)
  if (line) return findRangesInScope(line, query, options, filter)[occurrence]
  const viewer = block?.querySelector<HTMLElement>('.code-viewer')
  if (viewer) return new UndrawnLine(viewer, code.line)
  // A picture is drawn in its place: its name is marked.
  const name = block?.querySelector('figcaption span')
  if (!name) return undefined
  const range = document.createRange()
  range.selectNodeContents(name)
  return range
}

/** Of folded code only the lines in sight are in the page. */
class UndrawnLine {
  constructor(
    private readonly viewer: HTMLElement,
    private readonly line: number,
  ) {}

  getBoundingClientRect(): DOMRect {
    const height = Number.parseFloat(this.viewer.style.lineHeight)
    const { left, top, width } = this.viewer.firstElementChild!.getBoundingClientRect()
    return new DOMRect(left, top + this.line * height, width, height)
  }

  scrollViewer(): void {
    layOut(this.viewer)
    this.viewer.scrollTop = this.line * Number.parseFloat(this.viewer.style.lineHeight)
  }
}

/**
 * Marks all matches that are drawn. The marks lie over the text instead of in it: the elements belong to React, which would
 * stumble over others between them.
 */
export function highlightMatches(
  scope: Element,
  matches: readonly SearchMatch[],
  current: SearchMatch | undefined,
  query: string,
  options: SearchOptions,
): void {
  const partIds = new Set(matches.flatMap((match) => (match.type === 'text' ? match.partId : match.partIds)))
  const parts = [...scope.querySelectorAll<HTMLElement>('[data-message-part-id]')]
  const all = parts
    .filter((part) => partIds.has(part.dataset['messagePartId']!))
    .flatMap((part) => findRangesInScope(part, query, options, filter))
  const marked = current?.type === 'text' && findMatch(scope, current, query, options)
  CSS.highlights.set(MATCHES_HIGHLIGHT, new Highlight(...all))
  CSS.highlights.set(CURRENT_HIGHLIGHT, new Highlight(...(marked instanceof Range ? [marked] : [])))
}

/** Marks the first place where a message has the longest of these words, and answers it. */
export function markWord(message: Element, words: readonly string[]): Range | undefined {
  const found = words
    .toSorted((a, b) => b.length - a.length)
    .map((word) => findRangesInScope(message, word, { foldsAccents: true }, filter)[0])
    .find(Boolean)
  if (found) CSS.highlights.set(CURRENT_HIGHLIGHT, new Highlight(found))
  return found
}

export function clearHighlights(): void {
  CSS.highlights.delete(MATCHES_HIGHLIGHT)
  CSS.highlights.delete(CURRENT_HIGHLIGHT)
}
