import 'pdfjs-dist/web/pdf_viewer.css'

import { GlobalWorkerOptions } from 'pdfjs-dist'

/** The workers, and what documents expect every reader to have: character tables, common fonts, picture decoders. */
const addresses = import.meta.glob<string>(
  [
    '/../node_modules/pdfjs-dist/build/pdf.{worker,renderer}.min.mjs',
    '/../node_modules/pdfjs-dist/cmaps/*.bcmap',
    '/../node_modules/pdfjs-dist/standard_fonts/*.{pfb,ttf}',
    '/../node_modules/pdfjs-dist/wasm/*.wasm',
  ],
  { query: '?url&no-inline', import: 'default', eager: true },
)
const addressOf = new Map(
  Object.entries(addresses).map(([path, address]) => [path.slice(path.lastIndexOf('/') + 1), address]),
)
GlobalWorkerOptions.workerSrc = addressOf.get('pdf.worker.min.mjs')!
GlobalWorkerOptions.rendererSrc = addressOf.get('pdf.renderer.min.mjs')!

export class BundledDataFactory {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const address = addressOf.get(filename)
    if (!address) throw new Error(`There is no ${filename} for PDF documents`)
    const response = await fetch(address)
    if (!response.ok) throw new Error(`${filename} could not be loaded: ${response.status}`)
    return new Uint8Array(await response.arrayBuffer())
  }
}
