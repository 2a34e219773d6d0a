import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'

import * as z from 'zod/mini'

import { application } from '../../core/application'
import { atomicWriteFileSync } from '../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../core/fs'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('DataReset')

const markerSchema = z.object({
  version: z.literal(1),
  status: z.literal('pending'),
  requestedAt: z.iso.datetime(),
  /** The user data that the user wanted to lose. The file may since have come elsewhere, with a copy of them. */
  canonicalPath: z.string().check(z.minLength(1)),
  operation: z.enum(['full_reset', 'v1_remigration']),
})
type ResetMarker = z.infer<typeof markerSchema>
export type ResetOperation = ResetMarker['operation']

/** It lies in the user data, so that it always speaks of those that this start uses. */
const markerFile = (): string => application.getPath('app.userdata', 'data-reset.json')

/** There is a reset from here on; fails when there is none. */
export function writeMarker(marker: ResetMarker): void {
  atomicWriteFileSync(markerFile(), JSON.stringify(marker, null, 2))
}

/** The reset that waits, if any. A damaged marker is put aside: nobody knows what it asked for. */
export function readMarker(): ResetMarker | undefined {
  let text: string
  try {
    text = readFileSync(markerFile(), 'utf8')
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return undefined
    throw error
  }
  let content: unknown
  try {
    content = JSON.parse(text)
  } catch (error) {
    logger.error('Data reset marker is not valid JSON — renaming aside and ignoring', error)
    return putMarkerAside()
  }
  const result = markerSchema.safeParse(content)
  if (result.success) return result.data
  logger.error(
    'Data reset marker failed schema validation — renaming aside and ignoring',
    result.error.message,
  )
  return putMarkerAside()
}

export function putMarkerAside(): undefined {
  renameSync(markerFile(), `${markerFile()}.ignored`)
}

/** A marker that stayed would take the new data at the next start. */
export function removeMarker(): void {
  try {
    rmSync(markerFile(), { force: true })
  } catch (error) {
    logger.warn('The data reset marker cannot be removed and is emptied', error)
    writeFileSync(markerFile(), '')
  }
}
