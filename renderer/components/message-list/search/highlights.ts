import { findRangesInScope, type SearchOptions } from '@renderer/components/message/find'

import type { SearchMatch } from './messageSearch'

const MATCHES_HIGHLIGHT = 'message-list-matches'
const CURRENT_HIGHLIGHT = 'message-list-current-match'
/** What is drawn for the eye alone, or written twice. */
const SKIPPED = 'script, style, button, [aria-hidden=true], .katex-mathml'

const filter: NodeFilter = (node) =>
  node.parentElement?.closest(SKIPPED) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT

/** The places in a text that is drawn; in none when it isn't. */
export function findPartRanges(
  scope: Element,
  partId: string,
  query: string,
  options: SearchOptions,
): Range[] {
  const part = scope.querySelector(`[data-message-part-id="${CSS.escape(partId)}"]`)
  return part ? findRangesInScope(part, query, options, filter) : []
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
  const counts = new Map<string, number>()
  for (const match of matches)
    if (match.type === 'text') counts.set(match.partId, (counts.get(match.partId) ?? 0) + 1)
  const all: Range[] = []
  let marked: Range | undefined
  for (const part of scope.querySelectorAll<HTMLElement>('[data-message-part-id]')) {
    const partId = part.dataset['messagePartId']!
    const count = counts.get(partId)
    if (!count) continue
    const ranges = findPartRanges(scope, partId, query, options).slice(0, count)
    all.push(...ranges)
    if (current?.type === 'text' && current.partId === partId) marked = ranges[current.occurrence]
  }
  CSS.highlights.set(MATCHES_HIGHLIGHT, new Highlight(...all))
  CSS.highlights.set(CURRENT_HIGHLIGHT, new Highlight(...(marked ? [marked] : [])))
}

export function clearHighlights(): void {
  CSS.highlights.delete(MATCHES_HIGHLIGHT)
  CSS.highlights.delete(CURRENT_HIGHLIGHT)
}

const canScrollAxis = (element: Element, axis: 'x' | 'y'): boolean => {
  const { overflowX, overflowY } = getComputedStyle(element)
  const overflow = axis === 'x' ? overflowX : overflowY
  const { scrollWidth, scrollHeight, clientWidth, clientHeight } = element
  return (
    overflow !== 'visible' &&
    overflow !== 'unset' &&
    (axis === 'x' ? scrollWidth > clientWidth + 1 : scrollHeight > clientHeight + 1)
  )
}

/** Scrolls every area between a match and the list, such as a table that is too wide. */
export function revealInNestedAreas(range: Range, scroller: Element): void {
  let element = range.startContainer.parentElement
  for (; element && element !== scroller; element = element.parentElement)
    revealRangeInElement(range, element)
}

function revealRangeInElement(range: Range, element: Element): void {
  const match = range.getBoundingClientRect()
  const view = element.getBoundingClientRect()
  if (canScrollAxis(element, 'x') && (match.left < view.left || match.right > view.right))
    element.scrollLeft += (match.left + match.right - view.left - view.right) / 2
  if (canScrollAxis(element, 'y') && (match.top < view.top || match.bottom > view.bottom))
    element.scrollTop += (match.top + match.bottom - view.top - view.bottom) / 2
}
