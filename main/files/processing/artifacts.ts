import { createWriteStream } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'

import { type Entry, openPromise, type ZipFile } from 'yauzl'
import { z } from 'zod'

import { application } from '../../core/application'
import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { loggerService } from '../../core/logger'
import { sanitizeRemoteUrl } from '../../services/network/remoteAddress'
import type { FileProcessingJobInput, ProcessorOutput } from './types'

const logger = loggerService.withContext('FileProcessingArtifacts')

export const FileProcessingJobOutputSchema = z.object({
  artifact: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('text'), format: z.literal('plain'), text: z.string() }),
    z.object({ kind: z.literal('file'), format: z.literal('markdown'), path: z.string() }),
  ]),
})
export type FileProcessingJobOutput = z.infer<typeof FileProcessingJobOutputSchema>

/** What a job leaves: a text, or the Markdown in the place that its caller has chosen. */
export async function createFileProcessingArtifact(
  jobId: string,
  { output: target }: FileProcessingJobInput,
  result: ProcessorOutput,
  signal: AbortSignal,
): Promise<FileProcessingJobOutput> {
  if (result.kind === 'text') return { artifact: { kind: 'text', format: 'plain', text: result.text } }
  if (target?.kind !== 'path') {
    throw new Error(
      `File processing job ${jobId} produced a ${result.kind} result but no path output target was provided`,
    )
  }
  try {
    await atomicWriteFile(target.path, await readMarkdown(result, signal))
  } catch (error) {
    logger.warn('Markdown result path persistence failed', describeFailure(jobId, result), toLogSafe(error))
    throw error
  }
  return { artifact: { kind: 'file', format: 'markdown', path: target.path } }
}

function readMarkdown(
  result: Exclude<ProcessorOutput, { kind: 'text' }>,
  signal: AbortSignal,
): string | Promise<Uint8Array> {
  if (result.kind === 'markdown') return result.markdownContent
  if (result.kind === 'response-zip') return readMarkdownFromResponseZip(result.response, signal)
  return download(result.downloadUrl, result.configuredApiHost, signal)
}

const DOWNLOAD_FAILED = 'Markdown result download failed'

async function download(
  address: string,
  configuredApiHost: string,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const response = await fetch(sanitizeRemoteUrl(address, configuredApiHost), { redirect: 'error', signal })
  if (!response.ok) throw new Error(`${DOWNLOAD_FAILED}: ${response.status} ${response.statusText}`)
  return readMarkdownFromResponseZip(response, signal)
}

/** Addresses of results let in whoever knows them. */
function describeFailure(jobId: string, result: ProcessorOutput) {
  const common = { jobId, resultKind: result.kind }
  if (result.kind !== 'remote-zip-url') return common
  const { downloadUrl, configuredApiHost } = result
  return { ...common, downloadUrl: downloadUrl.replace(/[?#].*$/s, '?…'), configuredApiHost }
}

function toLogSafe(error: unknown): Error {
  if (!(error instanceof Error)) return new Error(String(error))
  return error.message.startsWith(`${DOWNLOAD_FAILED}:`) ? new Error(DOWNLOAD_FAILED) : error
}

// ---- archives -------------------------------------------------------------------------------------------

async function readMarkdownFromResponseZip(response: Response, signal: AbortSignal): Promise<Uint8Array> {
  if (!response.body) throw new Error('Result download response body is empty')
  const temp = application.getPath('feature.file_processing.temp')
  await fs.mkdir(temp, { recursive: true })
  const folder = await fs.mkdtemp(path.join(temp, 'file-processing-result-'))
  try {
    const file = path.join(folder, 'result.zip')
    const body = Readable.fromWeb(response.body as ReadableStream<Uint8Array>)
    await pipeline(body, createWriteStream(file), { signal })
    return await readMarkdownFromZipFile(file, response.headers.get('content-type') ?? undefined)
  } finally {
    await fs
      .rm(folder, { recursive: true, force: true })
      .catch((error: unknown) =>
        logger.warn('Clean-up failed', { step: 'remove-temp-download', folder }, error),
      )
  }
}

/** An honest book has a few megabytes. */
const MOST_MARKDOWN = 200 * 1024 * 1024

/** Whether it is an archive shows when it is opened: services call archives by many types. */
export async function readMarkdownFromZipFile(file: string, type = 'unknown'): Promise<Uint8Array> {
  // Undecoded, names come as they are, and are checked below.
  const zip = await openPromise(file, { decodeStrings: false, autoClose: false }).catch((cause: unknown) => {
    throw new Error(`The service sent no archive that can be read (content-type: ${type})`, { cause })
  })
  try {
    const entry = await findMarkdownEntry(zip)
    if (entry.uncompressedSize > MOST_MARKDOWN) throw new Error('The Markdown of the result is too large')
    const chunks: Buffer[] = []
    for await (const chunk of await zip.openReadStreamPromise(entry)) chunks.push(chunk as Buffer)
    return Buffer.concat(chunks)
  } finally {
    zip.close()
  }
}

async function findMarkdownEntry(zip: ZipFile): Promise<Entry> {
  for await (const entry of zip.eachEntry()) {
    const name = (entry.fileName as unknown as Buffer).toString()
    if (name.endsWith('/') || !/\.md(?:\\|$)/i.test(name)) continue
    if (normalizeEntryPath(name).toLowerCase().endsWith('.md')) return entry
  }
  throw new Error('Result zip does not contain a markdown file')
}

function normalizeEntryPath(name: string): string {
  const normalized = path.posix.normalize(name).replace(/^(?:\.\/)+/, '')
  const isUnsafe =
    !name ||
    path.posix.isAbsolute(name) ||
    /^[a-z]:[\\/]/i.test(name) ||
    name.includes('\\') ||
    ['', '.', '..'].includes(normalized) ||
    normalized.startsWith('../')
  if (isUnsafe) throw new Error(`Unsafe zip entry path: ${name}`)
  return normalized
}
