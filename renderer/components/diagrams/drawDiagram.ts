import { svgToPngBlob, svgToSvgBlob, toStandaloneSvg } from '@renderer/services/images'

import { drawMermaid } from './drawMermaid'
import { drawPlantUml } from './drawPlantUml'
import { layOutGraph } from './layOutGraph'
import { renderSvgInShadowHost } from './renderSvgInShadowHost'

interface Drawing {
  kind: 'mermaid' | 'dot' | 'graphviz' | 'plantuml' | 'puml' | 'svg'
  source: string
  /** The room that it has. */
  width: number
  isDark?: boolean
  /** Who draws PlantUML. */
  plantUmlServer: string
  signal: AbortSignal
}

/** The picture that a source describes, as SVG that nobody has looked through yet. */
export async function drawDiagram({
  kind,
  source,
  width,
  isDark = false,
  plantUmlServer,
  signal,
}: Drawing): Promise<string> {
  switch (kind) {
    case 'mermaid':
      return drawMermaid(source, width, isDark)
    case 'dot':
    case 'graphviz':
      return layOutGraph(source, signal)
    case 'plantuml':
    case 'puml':
      return drawPlantUml(plantUmlServer, source)
    case 'svg':
      return source
  }
}

/** Pixels of a picture for one of the screen. */
const SHARPNESS = 3

/** The same as a file of its own, for white paper; `width` is that on the screen. */
export async function drawPicture(
  drawing: Drawing,
  format: 'svg' | 'png',
): Promise<{ picture: Blob; width: number }> {
  const host = document.createElement('div')
  Object.assign(host.style, { position: 'absolute', left: '-9999px', top: '0', width: `${drawing.width}px` })
  document.body.append(host)
  try {
    renderSvgInShadowHost(await drawDiagram(drawing), host)
    const shown = host.shadowRoot!.querySelector('svg')!
    const { width } = shown.getBoundingClientRect()
    const svg = toStandaloneSvg(shown)
    // As on the screen, unless it says more.
    if (!svg.hasAttribute('font-family')) svg.setAttribute('font-family', 'sans-serif')
    const scale = (SHARPNESS * width) / Number(svg.getAttribute('width'))
    const picture = await (format === 'svg' ? svgToSvgBlob(svg) : svgToPngBlob(svg, scale))
    return { picture, width }
  } finally {
    host.remove()
  }
}
