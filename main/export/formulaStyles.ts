import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import { BUILD_ROOT } from '../core/program.ts'

/**
 * How the pages draw formulas, with the fonts for it, which many systems lack. Undefined where no pages are built: the browser
 * then draws them as it can.
 */
export function readFormulaStyles(): string | undefined {
  const folder = path.join(BUILD_ROOT, 'renderer/assets')
  const [file] = globSync('TypesetFormula-*.css', { cwd: folder })
  if (!file) return undefined
  const address = pathToFileURL(folder).href
  return readFileSync(path.join(folder, file), 'utf8').replaceAll('url(./', `url(${address}/`)
}
