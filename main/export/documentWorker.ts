import { parentPort, workerData } from 'node:worker_threads'

import { buildPrintableHtml, type PrintableDocument } from './printableHtml.ts'
import { buildSpreadsheet, type TableToSave } from './spreadsheet.ts'
import { buildWordDocument, type WordPayload } from './wordDocument.ts'

export type DocumentOrder =
  | { kind: 'html'; payload: PrintableDocument }
  | { kind: 'word'; payload: WordPayload }
  | { kind: 'excel'; payload: TableToSave }

/** Makes one document and ends. */
const order = workerData as DocumentOrder
parentPort!.postMessage(await make())

function make(): string | Uint8Array | Promise<Uint8Array> {
  if (order.kind === 'html') return buildPrintableHtml(order.payload)
  return order.kind === 'word' ? buildWordDocument(order.payload) : buildSpreadsheet(order.payload)
}
