import { uuid } from '@renderer/components/kit'

import type { ComposerAttachment } from '../attachments/attachment'
import { withComposerFileTokenSourceId } from '../tokenPolicy'

/** So long a copied file can be pasted again. */
const HANDLE_TTL_MS = 60 * 60 * 1000

interface Entry {
  sourceId: string
  file: ComposerAttachment
  expiresAt: number
}

/** Copied texts name files by these alone: where a file lies is nobody's business but this window's. */
const entries = new Map<string, Entry>()

export function registerFileRestorationHandle(file: ComposerAttachment): string {
  const now = Date.now()
  for (const [handle, { expiresAt }] of entries) if (expiresAt <= now) entries.delete(handle)
  const own = withComposerFileTokenSourceId(file)
  const handle = uuid()
  entries.set(handle, { sourceId: own.fileTokenSourceId, file: own, expiresAt: now + HANDLE_TTL_MS })
  return handle
}

export function resolveFileRestorationHandle(
  handle: string,
  sourceId: string,
): ComposerAttachment | undefined {
  const entry = entries.get(handle)
  return entry && entry.sourceId === sourceId && entry.expiresAt > Date.now() ? entry.file : undefined
}

/** It was copied a while ago and may be pasted yet. */
export const mayBePasted = (entryId: string): boolean =>
  [...entries.values()].some(({ file, expiresAt }) => expiresAt > Date.now() && file.path.includes(entryId))
