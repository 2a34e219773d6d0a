import path from 'node:path'
import { Worker } from 'node:worker_threads'

import { PROGRAM_ROOT } from '../core/program'
import type { DocumentOrder } from './documentWorker'
import type { PrintablePayload } from './printableHtml'
import type { WordPayload } from './wordDocument'

const WORKER = path.join(PROGRAM_ROOT, 'main/export/documentWorker.ts')

/** A thread of its own writes them: a long text takes seconds. */
export const makePrintableHtml = (payload: PrintablePayload): Promise<string> =>
  make({ kind: 'html', payload })
export const makeWordDocument = (payload: WordPayload): Promise<Uint8Array> => make({ kind: 'word', payload })
export const makeSpreadsheet = (payload: readonly (readonly string[])[]): Promise<Uint8Array> =>
  make({ kind: 'excel', payload })

function make<Made>(order: DocumentOrder): Promise<Made> {
  return new Promise((resolve, reject) => {
    new Worker(WORKER, { workerData: order })
      .once('message', resolve)
      .once('error', reject)
      // Too late to matter unless nothing was said before.
      .once('exit', (code) => reject(new Error(`The writer of documents ended with code ${code}`)))
  })
}
