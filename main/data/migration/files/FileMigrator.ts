import fs from 'node:fs/promises'
import path from 'node:path'

import { SafeExtSchema, SafeNameSchema, splitFileName } from '@shared/data/file'
import { isRecord } from '@shared/utils/isRecord'
import { nameOfPath } from '@shared/utils/nameOfPath'
import { count } from 'drizzle-orm'

import { application } from '../../../core/application'
import { isOneOf } from '../../db/dataSource'
import { fileEntryTable } from '../../db/schema'
import { readText, readTime } from '../legacyValues'
import { copyOldFile, placeOf } from '../storeFile'
import type { MigrationContext, Migrator } from '../types'
import { writeEach } from '../writeEach'

type FileRow = typeof fileEntryTable.$inferInsert & { name: string }

const FILES_AT_ONCE = 50

/** Attached documents and pictures. They keep their ids, by which everything else refers to them. */
export class FileMigrator implements Migrator {
  readonly id = 'file'
  private files: unknown[] = []

  async prepare({ old }: MigrationContext): Promise<number> {
    this.files = await old.dexieExport.readTable('files')
    return this.files.length
  }

  async execute(context: MigrationContext): Promise<void> {
    const folder = application.getPath('feature.files.data')
    const rows: FileRow[] = []
    for (let from = 0; from < this.files.length; from += FILES_AT_ONCE) {
      const some = this.files.slice(from, from + FILES_AT_ONCE)
      const found = await Promise.all(some.map((file) => toFileEntry(file, folder, context)))
      rows.push(...found.filter((row) => row !== undefined))
      await context.progress(from / this.files.length)
    }
    await writeEach(context, rows, {
      nameOf: (row) => row.name,
      write: (tx, row) => {
        tx.insert(fileEntryTable).values(row).run()
        context.ids.set('file', row.id!, row.id!)
      },
    })
  }

  validate({ database, ids }: MigrationContext): number {
    // Others have put files there, too: pictures that stood inside of records.
    const own = Array.from(ids.entries('file'), ([, id]) => id)
    const isOwn = isOneOf(fileEntryTable.id, own)
    return database.getDb().select({ count: count() }).from(fileEntryTable).where(isOwn).get()!.count
  }
}

async function toFileEntry(
  file: unknown,
  folder: string,
  { skip }: MigrationContext,
): Promise<FileRow | undefined> {
  const {
    id,
    name: stored,
    origin_name: given,
    path: place,
    ext: oldExt,
    created_at,
  } = isRecord(file) ? file : {}
  const name = readText(given) ?? readText(stored)
  if (!SafeNameSchema.safeParse(id).success || !name) {
    skip('damaged', name ?? '')
    return undefined
  }
  const bare = readText(oldExt)?.replace(/^\./, '')
  const ext = SafeExtSchema.safeParse(bare).success ? bare! : null
  const key = { id: id as string, ext }
  const bytes = await findBytes(placeOf(key, folder), [
    path.join(folder, nameOfPath(readText(stored) ?? '')),
    readText(place) ?? '',
  ])
  if (!bytes) {
    skip('missing_file', name)
    return undefined
  }
  const createdAt = readTime(created_at) ?? Date.now()
  const times = { createdAt, updatedAt: createdAt }
  return { ...key, origin: 'internal', name: deriveSafeName(name, key), size: bytes.size, ...times }
}

/** Where today's program looks for them. What had another name or lay elsewhere is copied there. */
async function findBytes(place: string, others: readonly string[]): Promise<{ size: number } | undefined> {
  const here = await sizeOf(place)
  if (here) return here
  for (const other of others) {
    const there = path.isAbsolute(other) ? await sizeOf(other) : undefined
    if (!there) continue
    if (await copyOldFile(other, place)) return there
  }
  return undefined
}

const sizeOf = async (file: string): Promise<{ size: number } | undefined> => {
  const stats = await fs.stat(file).catch(() => undefined) // Gone, or of a disk that isn't there any more.
  return stats?.isFile() ? { size: stats.size } : undefined
}

/** Without the extension, which stands by itself. */
function deriveSafeName(given: string, { id, ext }: { id: string; ext: string | null }): string {
  const whole = nameOfPath(given).trim()
  const name = ext ? splitFileName(whole).name : whole
  return SafeNameSchema.safeParse(name).success ? name : id
}
