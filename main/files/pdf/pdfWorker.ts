import { parentPort, workerData } from 'node:worker_threads'

import { extractText } from 'unpdf'

export type PdfReply = { text: string } | { failure: { name: string; message: string } }

/** Reads one PDF and ends. */
const source = workerData as string | ArrayBuffer | Uint8Array
const data = typeof source === 'string' ? Buffer.from(source, 'base64') : source

parentPort!.postMessage(await read())

async function read(): Promise<PdfReply> {
  try {
    // It would tell the console of every oddity.
    const { text } = await extractText({ data, verbosity: 0 }, { mergePages: true })
    return { text }
  } catch (error) {
    // A message between threads keeps only the names of the language's own errors.
    const { name, message } = error as Error
    return { failure: { name, message } }
  }
}
