import { openAsBlob } from 'node:fs'
import { createReadStream } from 'node:fs'

import { KnownError } from '@shared/errors/failureKinds'
import { parseJSON } from '@shared/utils/parseJson'
import type { z } from 'zod'

import { sanitizeRemoteUrl } from '../../../services/network/remoteAddress'
import type { FileInfo } from '../fileInfo'

/** How all services are spoken with. */

const GB = 1024 ** 3
const MB = 1024 ** 2

export const DOC2X_MAX_FILE_SIZE = GB
export const MINERU_MAX_FILE_SIZE = 200 * MB
export const OPEN_MINERU_MAX_FILE_SIZE = 200 * MB
export const PADDLE_MAX_FILE_SIZE = 50 * MB

export function assertSize({ size }: FileInfo, limit: number, service: string): void {
  if (size < limit) return
  const shown = limit >= GB ? `${limit / GB}GB` : `${limit / MB}MB`
  throw new Error(`${service} file is too large (must be smaller than ${shown})`)
}

export async function ask(what: string, address: string, request: RequestInit): Promise<Response> {
  const response = await fetch(address, request)
  if (response.ok) return response
  const text = await response.text().catch(() => '')
  const { status, statusText } = response
  throw new KnownError('service', `${what} failed: ${status} ${statusText} ${text}`.trim())
}

export async function askJson<Answer>(
  what: string,
  address: string,
  request: RequestInit,
  schema: z.ZodType<Answer>,
): Promise<Answer> {
  const answer = parseJSON(await (await ask(what, address, request)).text())
  if (answer === undefined)
    throw new KnownError('web_page', `${new URL(address).host} answered with a web page`)
  return schema.parse(answer)
}

export const postJson = (
  body: unknown,
  headers: Record<string, string>,
  signal?: AbortSignal,
): RequestInit => ({
  method: 'POST',
  headers: { ...headers, 'Content-Type': 'application/json' },
  body: JSON.stringify(body),
  signal,
})

/** To an address that the service has named. */
export async function upload(
  what: string,
  { path, size }: FileInfo,
  {
    address,
    apiHost,
    headers,
    signal,
  }: {
    address: string
    apiHost: string
    headers?: Record<string, string>
    signal?: AbortSignal
  },
): Promise<void> {
  await ask(what, sanitizeRemoteUrl(address, apiHost), {
    method: 'PUT',
    // Stores that services rent take no body of unknown length.
    headers: { ...headers, 'Content-Length': String(size) },
    body: createReadStream(path) as unknown as BodyInit,
    duplex: 'half',
    redirect: 'error',
    signal,
  } as RequestInit)
}

export const openFile = ({ path, mime }: FileInfo): Promise<Blob> => openAsBlob(path, { type: mime })
