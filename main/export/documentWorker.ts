import { parentPort, workerData } from 'node:worker_threads'

import { buildPrintableHtml, type PrintablePayload } from './printableHtml.ts'
import { buildWordDocument, type WordPayload } from './wordDocument.ts'

export type DocumentOrder =
  | { kind: 'html'; payload: PrintablePayload }
  | { kind: 'word'; payload: WordPayload }

/** Makes one document and ends. */
const { kind, payload } = workerData as DocumentOrder
parentPort!.postMessage(kind === 'html' ? buildPrintableHtml(payload) : await buildWordDocument(payload))
