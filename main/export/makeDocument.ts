import { existsSync } from 'node:fs'
import path from 'node:path'
import { Worker } from 'node:worker_threads'

import { toFileUrl } from '@shared/data/file'

import { application } from '../core/application'
import { getAppLanguage } from '../core/i18n'
import { scriptFile } from '../core/scripts'
import type { DocumentOrder } from './documentWorker'
import type { PrintablePayload } from './printableHtml'
import type { WordPayload } from './wordDocument'

const WORKER = scriptFile('export/documentWorker')

/** A thread of its own writes them: a long text takes seconds. */
export const makePrintableHtml = (payload: PrintablePayload): Promise<string> =>
  make({ kind: 'html', payload: { ...withPictures(payload), language: getAppLanguage() } })
export const makeWordDocument = (payload: WordPayload): Promise<Uint8Array> =>
  make({ kind: 'word', payload: { ...withPictures(payload), language: getAppLanguage() } })
export const makeSpreadsheet = (rows: readonly (readonly string[])[]): Promise<Uint8Array> =>
  make({ kind: 'excel', payload: { rows, language: getAppLanguage() } })

function make<Made>(order: DocumentOrder): Promise<Made> {
  return new Promise((resolve, reject) => {
    new Worker(WORKER, { workerData: order })
      .once('message', resolve)
      .once('error', reject)
      // Too late to matter unless nothing was said before.
      .once('exit', (code) => reject(new Error(`The writer of documents ended with code ${code}`)))
  })
}

/** A picture that the program keeps: its name is its id. */
const KEPT_PICTURE = /\bfile:[^\s<>()"']*\/([\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}\.\w+)/gi

/** The data folder may have moved since pictures came into the text. */
function withPictures<Payload extends { markdown: string }>(payload: Payload): Payload {
  const folder = application.getPath('feature.files.data')
  const markdown = payload.markdown.replaceAll(KEPT_PICTURE, (address: string, name: string) => {
    const file = path.join(folder, name)
    return existsSync(file) ? toFileUrl(file) : address
  })
  return { ...payload, markdown }
}
