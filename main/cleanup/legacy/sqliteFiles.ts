import Database from 'better-sqlite3'
import { createHash } from 'node:crypto'
import { constants, createReadStream } from 'node:fs'
import { copyFile, lstat, mkdir, mkdtemp, open, rm, stat } from 'node:fs/promises'
import path from 'node:path'

import { application } from '../../core/application'
import { isNodeError } from '../../core/fs'
import { inspectTarget } from '../targets'

/** What SQLite keeps beside a database. */
export const SQLITE_SIDECAR_SUFFIXES = ['-wal', '-shm', '-journal'] as const

// ---- what is in them ----------------------------------------------------------------------------------------------

/** Looks into a copy, since even reading a database may change its files. Fails for what is damaged or no database. */
async function withSqliteProbe<T>(file: string, inspect: (db: Database.Database) => T): Promise<T> {
  await assertLooksLikeSqlite(file)
  const temp = application.getPath('app.temp')
  await mkdir(temp, { recursive: true })
  const folder = await mkdtemp(path.join(temp, 'cache-cleanup-sqlite-'))
  try {
    const copy = path.join(folder, path.basename(file))
    await copyFile(file, copy, constants.COPYFILE_FICLONE)
    for (const suffix of SQLITE_SIDECAR_SUFFIXES) {
      if (await isSidecarThere(file + suffix)) await copyFile(file + suffix, copy + suffix)
    }
    const db = new Database(copy, { readonly: true, fileMustExist: true })
    try {
      return inspect(db)
    } finally {
      db.close()
    }
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Before it is copied: what people put there may be large. */
async function assertLooksLikeSqlite(file: string): Promise<void> {
  await using handle = await open(file)
  const { buffer } = await handle.read(Buffer.alloc(16), 0, 16, 0)
  if (buffer.toString('latin1') !== 'SQLite format 3\0') throw new Error(`Not a SQLite database: ${file}`)
}

async function isSidecarThere(sidecar: string): Promise<boolean> {
  try {
    if ((await lstat(sidecar)).isFile()) return true
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return false
    throw error
  }
  throw new Error(`Unsafe SQLite sidecar: ${sidecar}`)
}

export const sqliteHasTable = (
  file: string,
  table: string,
  requiredColumns: readonly string[] = [],
): Promise<boolean> =>
  withSqliteProbe(file, (db) => {
    if (!hasTable(db, table)) return false
    const columns = new Set(db.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table))
    return requiredColumns.every((column) => columns.has(column))
  })

export const sqliteHasAnyTable = (file: string, tables: readonly string[]): Promise<boolean> =>
  withSqliteProbe(file, (db) => tables.some((table) => hasTable(db, table)))

const hasTable = (db: Database.Database, table: string): boolean =>
  db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(table) !== undefined

// ---- whether they are the same ------------------------------------------------------------------------------------

/** Two databases with all that lies beside them. */
export async function sqliteFileSetsAreIdentical(left: string, right: string): Promise<boolean> {
  if (!(await filesAreIdentical(left, right))) return false
  for (const suffix of SQLITE_SIDECAR_SUFFIXES) {
    const [one, other] = await Promise.all([
      inspectTarget({ item: 'legacy_agents_database', path: left + suffix, kind: 'file' }),
      inspectTarget({ item: 'legacy_agents_root_duplicate', path: right + suffix, kind: 'file' }),
    ])
    if (one === 'invalid' || other === 'invalid')
      throw new Error(`Unsafe SQLite sidecar for duplicate agents database: ${suffix}`)
    if (one !== other) return false
    if (one === 'valid' && !(await filesAreIdentical(left + suffix, right + suffix))) return false
  }
  return true
}

async function filesAreIdentical(left: string, right: string): Promise<boolean> {
  const [one, other] = await Promise.all([stat(left), stat(right)])
  if (one.size !== other.size) return false
  const [hash, otherHash] = await Promise.all([hashFile(left), hashFile(right)])
  return hash === otherHash
}

async function hashFile(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of createReadStream(file)) hash.update(piece as Buffer)
  return hash.digest('hex')
}
