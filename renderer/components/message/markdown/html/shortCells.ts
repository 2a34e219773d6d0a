import { CJK } from '@shared/markdown/remarkCjk'
import type { Root } from 'hast'

import { forEachElement, textOf } from '../tree/walk'

/** As wide as so many Chinese letters. */
const SHORT = 8

/**
 * Marks the cells that stay on one line. Chinese and Japanese may break between any two letters, and a wide neighbour would
 * leave "2026年1月2日" no room for its last one.
 */
export const markShortCells = () => (html: Root) =>
  forEachElement(html, (element) => {
    if (element.tagName !== 'td' && element.tagName !== 'th') return
    const text = textOf(element)
    if (text.length > 2 * SHORT || !CJK.test(text)) return
    const width = Array.from(text).reduce((sum, letter) => sum + (CJK.test(letter) ? 1 : 0.6), 0)
    if (width <= SHORT) element.properties['data-short'] = true
  })
