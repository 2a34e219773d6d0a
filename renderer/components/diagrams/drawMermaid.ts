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

/** The theme belongs to the library, so each diagram has it for itself. */
const library = new KeyedMutex()

/** The drawing as SVG, for so much room. */
export async function drawMermaid(source: string, width: number, isDark: boolean): Promise<string> {
  const mermaid = await loadMermaid()
  return library.runExclusive('mermaid', async () => {
    mermaid.initialize({ startOnLoad: false, theme: isDark ? 'dark' : 'default' })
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
      return svg.replaceAll(MISPLACED, 'translate(0, 0)')
    } finally {
      measure.remove()
    }
  })
}
