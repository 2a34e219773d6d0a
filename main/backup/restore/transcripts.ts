import { readdir } from 'node:fs/promises'
import path from 'node:path'

import { application } from '../../core/application'
import { isThere } from '../../core/fs'

/**
 * What agents remember of their conversations. Everything else that their program keeps, such as its settings, stays this
 * computer's own.
 */
const liveTranscripts = () => path.join(application.getPath('feature.agents.claude.root'), 'projects')

/** In an archive, from its data folder on. */
export const archivedTranscripts = (): string =>
  path.relative(application.getPath('app.userdata.data'), liveTranscripts())

/** Where they wait in the folder of a restore. */
export const stagedTranscripts = (folder: string): string => path.join(folder, 'transcripts')

/** Those that this computer lacks: one that both have may have gone on here. */
export async function findMissingTranscripts(folder: string): Promise<{ from: string; to: string }[]> {
  const staged = stagedTranscripts(folder)
  if (!isThere(staged)) return []
  const entries = await readdir(staged, { recursive: true, withFileTypes: true })
  return entries
    .filter((entry) => entry.isFile() && entry.name.endsWith('.jsonl'))
    .map((entry) => path.join(entry.parentPath, entry.name))
    .map((from) => ({ from, to: path.join(liveTranscripts(), path.relative(staged, from)) }))
    .filter(({ to }) => !isThere(to))
}
