import { isDiskFull } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { readList, readText } from '../../data/migration/legacyValues'
import type { MigrationSources } from '../../data/migration/sources/types'

const logger = loggerService.withContext('Migration')

export type OldRecord = Record<string, unknown>

/** The reader of a base's pieces. Nothing where there are none, or none that can be read. */
export function openPieces(old: MigrationSources, baseId: string) {
  try {
    const base = old.knowledgeVectorSource.openBase(baseId)
    return base.status === 'ok' ? base.reader : undefined
  } catch (error) {
    return giveUp(baseId, error)
  }
}

/** A damaged index costs no more than itself: its documents have to be read again. */
export function giveUp(baseId: string, error: unknown): undefined {
  if (isDiskFull(error)) throw error
  logger.warn('The pieces of a knowledge base could not be read', { baseId }, error)
}

/** A loader has read one document; a folder has one for each file in it. */
export function loadersOf({ uniqueId, uniqueIds }: OldRecord): string[] {
  const ids = readList(uniqueIds).flatMap((id) => readText(id) ?? [])
  return ids.length > 0 ? [...new Set(ids)] : [readText(uniqueId) ?? []].flat()
}

export interface FolderFile {
  loader: string
  /** Where the old program has found it. */
  source: string
}

/** The files that were read in a folder, each with the place where it lay. */
export function findFolderFiles(item: OldRecord, sources: ReadonlyMap<string, string>): FolderFile[] {
  return loadersOf(item).flatMap((loader) => {
    const source = sources.get(loader)
    return source ? [{ loader, source }] : []
  })
}

export function readSources(old: MigrationSources, baseId: string): Map<string, string> {
  const pieces = openPieces(old, baseId)
  if (!pieces) return new Map()
  try {
    const rows = pieces.loadLoaderSources()
    return new Map(
      rows.flatMap(({ uniqueLoaderId, source }) =>
        uniqueLoaderId && source.trim() ? [[uniqueLoaderId, source]] : [],
      ),
    )
  } catch (error) {
    giveUp(baseId, error)
    return new Map()
  } finally {
    pieces.close()
  }
}

const segmentsOf = (place: string) => place.split(/[\\/]+/).filter(Boolean)

export const lastSegment = (place: string): string => segmentsOf(place).at(-1) ?? ''

/** "sub/file.txt" for a file of the folder; the name alone for one that lay elsewhere. */
export function placeBelow(folder: string, file: string): string {
  const [outer, inner] = [segmentsOf(folder), segmentsOf(file)]
  const isInside = outer.every((segment, index) => segment === inner[index])
  return (isInside ? inner.slice(outer.length) : inner.slice(-1)).join('/')
}
