import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { Worker } from 'node:worker_threads'

import { PROGRAM_ROOT } from '../../core/program'
import type { PdfReply } from './pdfWorker'

const WORKER = path.join(PROGRAM_ROOT, 'main/files/pdf/pdfWorker.ts')

/** The text of a PDF, given by its address, as Base64 or as bytes. A thread of its own reads it. */
export async function extractPdfText(source: URL | string | ArrayBuffer | Uint8Array): Promise<string> {
  const pdf = source instanceof URL ? await load(source) : source
  const reply = await askWorker(pdf)
  if ('text' in reply) return reply.text
  const { name, message } = reply.failure
  throw new Error(REASONS[name] ?? `The PDF can't be read: ${message}`, { cause: reply.failure })
}

/** By the names of the reader's errors. */
const REASONS: Record<string, string> = {
  PasswordException: 'The PDF is locked with a password',
  InvalidPDFException: 'The PDF is damaged, or no PDF at all',
}

function askWorker(pdf: string | ArrayBuffer | Uint8Array): Promise<PdfReply> {
  return new Promise((resolve, reject) => {
    new Worker(WORKER, { workerData: pdf })
      .once('message', resolve)
      .once('error', reject)
      // Too late to matter unless nothing was said before.
      .once('exit', (code) => reject(new Error(`The reader of PDF files ended with code ${code}`)))
  })
}

async function load(url: URL): Promise<ArrayBuffer | Uint8Array> {
  if (url.protocol === 'file:') return readFile(url)
  const response = await fetch(url)
  if (!response.ok) throw new Error(`The PDF can't be loaded: the server answered ${response.status}`)
  return response.arrayBuffer()
}
