import { KeyedMutex } from '@shared/utils/keyedMutex'
import type { Mermaid } from 'mermaid'

import { uuid } from '@renderer/components/kit'

let loading: Promise<Mermaid> | undefined

/** Once for the window; after a failure the next one tries again. */
const loadMermaid = (): Promise<Mermaid> =>
  (loading ??= import('mermaid').then(
    (library) => library.default,
    (error) => {
      loading = undefined
      throw error
    },
  ))

/** Some diagrams place an element at a point that they never worked out. */
const MISPLACED = /translate\(undefined,\s*NaN\)/g

/** The library's own make a line as good as invisible, and the first and fourth piece of a pie look the same. */
const COLORS = ['#8286e8', '#f2913d', '#1fb5a3', '#d866d9', '#4fae62', '#c8a02b', '#5d83aa', '#d9606a']
const THEME = {
  xyChart: { plotColorPalette: COLORS.join() },
  pieSectionTextColor: '#111',
  ...Object.fromEntries(COLORS.map((color, index) => [`pie${index + 1}`, color])),
}

/** Of less, the days would stand on each other. */
const NARROWEST_PLAN = 600

/** The theme belongs to the library, so each diagram has it for itself. */
const library = new KeyedMutex()

/** The drawing as SVG, for so much room. */
export async function drawMermaid(source: string, width: number, isDark: boolean): Promise<string> {
  const mermaid = await loadMermaid()
  return library.runExclusive('mermaid', async () => {
    mermaid.initialize({
      startOnLoad: false,
      theme: isDark ? 'dark' : 'default',
      themeVariables: THEME,
      // Plans would be drawn as wide as a desk, and nobody could read their words in an answer.
      gantt: { useWidth: Math.max(width, NARROWEST_PLAN) },
    })
    await mermaid.parse(source)
    const measure = document.createElement('div')
    Object.assign(measure.style, {
      position: 'absolute',
      left: '-9999px',
      top: '-9999px',
      width: `${width}px`,
    })
    document.body.append(measure)
    try {
      const { svg } = await mermaid.render(`mermaid-${uuid().slice(0, 6)}`, source, measure)
      return thinOutDates(svg.replaceAll(MISPLACED, 'translate(0, 0)'))
    } finally {
      measure.remove()
    }
  })
}

const LETTER_WIDTH = 6

/** Below a plan of many weeks the dates would run into each other: so many stay as have room. */
function thinOutDates(svg: string): string {
  if (!svg.includes('class="grid"')) return svg
  const drawing = new DOMParser().parseFromString(svg, 'text/html').body
  for (const axis of drawing.querySelectorAll('.grid')) {
    let free = -Infinity
    for (const date of axis.querySelectorAll('.tick text')) {
      const at = Number(date.getAttribute('x'))
      if (at < free) date.remove()
      else free = at + date.textContent.length * LETTER_WIDTH
    }
  }
  return new XMLSerializer().serializeToString(drawing.firstElementChild!)
}
