import type { Root } from 'hast'

import { forEachElement, textOf } from '../tree/walk'

const INVISIBLE = /[\u200b-\u200d\ufeff]/g
const DROPPED = /["'`(){}[\]:;!?.,]/g

function createCounter() {
  const counts = new Map<string, number>()
  return (name: string): number => {
    const count = counts.get(name) ?? 0
    counts.set(name, count + 1)
    return count
  }
}

/** Makes names for headings, no two the same; `countBefore` tells how many had a name before this one. */
export function createSlugger(countBefore = createCounter()) {
  return {
    slug(text: string): string {
      const words = text.toLowerCase().trim().replace(INVISIBLE, '').replace(DROPPED, '')
      const base = words.replace(/[^a-z0-9\u4e00-\u9fa5]+/g, '-').replace(/^-|-$/g, '') || 'section'
      const count = countBefore(base)
      return count === 0 ? base : `${base}-${count}`
    },
  }
}

interface HeadingIdOptions {
  prefix?: string
  slugger?: ReturnType<typeof createSlugger>
}

/** Gives headings an id by which an outline can find them. */
export function rehypeHeadingIds({ prefix = '', slugger }: HeadingIdOptions = {}) {
  return (tree: Root) => {
    const { slug } = slugger ?? createSlugger()
    forEachElement(tree, (element) => {
      if (!/^h[1-6]$/i.test(element.tagName)) return
      const name = slug(textOf(element))
      element.properties.id ??= prefix ? `${prefix}--${name}` : name
    })
  }
}
