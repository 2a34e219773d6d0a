import { forEachNode } from '@shared/markdown/forEachNode'
import { readMarkdown } from '@shared/markdown/readMarkdown'
import type { Drawing } from '@shared/ipc/export'
import type { Code } from 'mdast'

import { canBeDrawn, getSpecialKind } from '@renderer/components/message/code/specialViews'
import { blobToDataUrl } from '@renderer/services/images'
import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService } from '@renderer/services/PreferenceService'

const logger = loggerService.withContext('drawings')

/** As wide as the text of a printed page. */
const WIDTH = 660
const PATIENCE_MS = 30_000
/** Reading a long chat takes a while, and most hold none. */
const MAY_DESCRIBE = /(?:```|~~~)[ \t]*(?:mermaid|dot|graphviz|p(?:lant)?uml|svg|xml)\b/i

/** The pictures that code blocks of a text describe. What can't be drawn stays code. */
export async function drawDiagramsOf(markdown: string, format: 'svg' | 'png'): Promise<Drawing[]> {
  if (!MAY_DESCRIBE.test(markdown)) return []
  const blocks: Code[] = []
  forEachNode(readMarkdown(markdown), (node) => {
    if (node.type === 'code') blocks.push(node)
  })
  const { isWanted, plantUmlServer } = await preferenceService.getMultiple({
    isWanted: 'chat.code.fancy_block',
    plantUmlServer: 'chat.code.plantuml_server',
  })
  const drawings: Drawing[] = []
  for (const { lang, value: code } of isWanted ? blocks : []) {
    const language = lang ?? ''
    const kind = getSpecialKind(language, code)
    if (!kind || !canBeDrawn(kind, plantUmlServer)) continue
    const { drawPicture } = await import('@renderer/components/diagrams')
    const signal = AbortSignal.timeout(PATIENCE_MS)
    try {
      const drawing = { kind, source: code, width: WIDTH, plantUmlServer, signal }
      const { picture, width } = await drawPicture(drawing, format)
      drawings.push({ language, code, address: await blobToDataUrl(picture), width })
    } catch (error) {
      logger.warn('A diagram stays code', error as Error)
    }
  }
  return drawings
}
