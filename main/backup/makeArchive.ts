import { createWriteStream } from 'node:fs'
import { copyFile, mkdir, open, readdir, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'

import { backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { fsyncDirectoryOf } from '../core/atomicFiles/atomicWrite'
import { untilFree } from '../core/atomicFiles/heldFiles'
import { isNodeError } from '../core/fs'
import { loggerService } from '../core/logger'
import { carrySecretKeys, readBackupPassphrase, signCopy } from '../data/db/carriedKeys'
import { isDamage } from '../data/db/damagedDatabase'
import { runInThread } from '../files/archive/archiveThread'
import type { PackedEntry } from '../files/archive/archiveWorker'
import { listDataFiles } from './dataFiles'
import { readInThread } from './failures'
import { createDirectBackupMetadata } from './metadata'
import { createWorkFolder } from './workFolders'

const logger = loggerService.withContext('BackupManager')

interface ArchiveOptions {
  /** The database alone. */
  isSlim: boolean
  signal?: AbortSignal
  /** From 0 to 1. */
  onProgress(stage: string, share: number): void
}

/** Where the bytes are of everything that goes into an archive; folders have none. There may be hundreds of thousands. */
type Entries = Map<string, string | undefined>

/**
 * Writes an archive while everything works on. It has the name only when it is complete and was read again. The
 * database comes first: a file too many does no harm, a row without its file does.
 */
export async function makeArchive(file: string, options: ArchiveOptions): Promise<void> {
  const { isSlim, signal, onProgress } = options
  await using work = await createWorkFolder()
  onProgress('preparing', 0)
  const metadata = path.join(work.folder, 'metadata.json')
  await writeFile(metadata, JSON.stringify(createDirectBackupMetadata(isSlim), null, 2))
  const entries: Entries = new Map([
    ['metadata.json', metadata],
    ['Data/', undefined],
  ])
  // An answer goes from its own file into the database, so the files are taken before and after that.
  if (!isSlim) await copyAnswers(work.folder)
  const databaseName = path.basename(application.getPath('app.database.file'))
  const database = await copyOwnDatabase(work.folder, signal)
  signal?.throwIfAborted()
  if (!isSlim) await copyAnswers(work.folder)
  entries.set(`Data/${databaseName}`, database)
  const total = 1 + (isSlim ? 0 : await addFiles(entries, work.folder, signal))
  const list = path.join(work.folder, 'entries')
  await pipeline(linesOf(entries), createWriteStream(list))

  const counter = (stage: string, from: number, to: number) => {
    let done = 0
    return (bytes: number) => onProgress(stage, from + (to - from) * Math.min(1, (done += bytes) / total))
  }
  const output = `${file}.new`
  try {
    await rm(output, { force: true })
    const onBytes = counter('copying_files', 0.05, 0.7)
    await runInThread({ task: 'pack', input: { output, entries: list } }, { signal, onBytes })
    await checkArchive(output, databaseName, { signal, onBytes: counter('checking', 0.7, 1) })
    await untilFree(() => rename(output, file))
    await fsyncDirectoryOf(file)
  } finally {
    await rm(output, { force: true })
  }
}

/** What can't be read here will not be there when it is needed. */
async function checkArchive(
  file: string,
  databaseName: string,
  options: { signal?: AbortSignal; onBytes(count: number): void },
): Promise<void> {
  await using work = await createWorkFolder()
  const database = `Data/${databaseName}`
  const input = { file, folder: work.folder, wanted: [database] }
  await readInThread({ task: 'unpack', input }, options)
  try {
    await runInThread({ task: 'checkDatabase', input: { file: path.join(work.folder, database) } }, options)
  } catch (cause) {
    options.signal?.throwIfAborted()
    throw damagedData(cause)
  }
}

/** Such a backup would only take the place of a good one. */
const damagedData = (cause: unknown) =>
  new IpcError(backupErrorCodes.DAMAGED_DATA, `The live database is damaged: ${getErrorMessage(cause)}`)

async function copyOwnDatabase(folder: string, signal: AbortSignal | undefined): Promise<string> {
  const copy = path.join(folder, 'database.sqlite')
  application.getReady('CacheService')?.flushPersistForBackup()
  const input = { file: application.getPath('app.database.file'), target: copy, isOurs: true }
  try {
    await runInThread({ task: 'copyDatabase', input }, { signal })
  } catch (error) {
    throw isDamage(error) ? damagedData(error) : error
  }
  const passphrase = readBackupPassphrase(application.get('DbService').getDb())
  if (passphrase) await carrySecretKeys(copy, passphrase)
  signCopy(copy)
  return copy
}

const answersCopy = (work: string): string => path.join(work, 'answers')

async function copyAnswers(work: string): Promise<void> {
  const source = application.getPath('app.database.answers')
  await mkdir(answersCopy(work), { recursive: true })
  for (const name of await readdir(source)) {
    try {
      await copyFile(path.join(source, name), path.join(answersCopy(work), name))
    } catch (error) {
      if (!isNodeError(error, 'ENOENT')) throw error // The answer is in the database now.
    }
  }
}

// ---- files ----------------------------------------------------------------------------------------------------

/** Answers how many bytes they have. */
async function addFiles(entries: Entries, work: string, signal: AbortSignal | undefined): Promise<number> {
  const root = application.getPath('app.userdata.data')
  const databases: string[] = []
  let bytes = 0
  for await (const { name, size } of listDataFiles(root, createExclusion(root), signal)) {
    entries.set(`Data/${name}`, size === undefined ? undefined : path.join(root, name))
    if (DATABASE.test(name)) databases.push(name)
    bytes += size ?? 0
  }
  for (const [name, copy] of await copyDatabases(root, databases, work, signal)) {
    entries.set(`Data/${name}`, copy)
    for (const ending of SIDECARS) entries.delete(`Data/${name}${ending}`)
  }
  const answers = path.basename(application.getPath('app.database.answers'))
  entries.set(`Data/${answers}/`, undefined)
  for (const name of await readdir(answersCopy(work)))
    entries.set(`Data/${answers}/${name}`, path.join(answersCopy(work), name))
  return bytes
}

/** Handed over as a file: to copy so many objects for another thread would hold up every window. */
function* linesOf(entries: Entries): Generator<string> {
  for (const [name, place] of entries) yield `${JSON.stringify({ name, place } satisfies PackedEntry)}\n`
}

type PathKey = Parameters<typeof application.getPath>[0]
const nameBelow = (root: string, key: PathKey): string =>
  path.relative(root, application.getPath(key)).split(path.sep).join('/')

/** Names with slashes, relative to the data folder. */
function createExclusion(root: string): (name: string) => boolean {
  const nameOf = (key: PathKey) => nameBelow(root, key)
  const database = nameOf('app.database.file')
  const journal = nameOf('feature.backup.restore.file')
  const excluded = new Set([
    ...['', ...SIDECARS].map((ending) => database + ending),
    nameOf('app.database.answers'),
    journal,
    `${journal}.tmp`,
  ])
  // A damaged database, half-written files, and the keys: those travel sealed in the database, or not at all.
  return (name) =>
    excluded.has(name) ||
    name.startsWith(`${database}.damaged-`) ||
    name.startsWith('secret-keys.json') ||
    /(^|\/)\.zs-[^/]*\.tmp$/.test(name)
}

const SIDECARS = ['-wal', '-shm', '-journal']
const DATABASE = /\.(sqlite3?|db)$/

/** A database that is being written can't be copied like a file. Answers the places of the copies by name. */
async function copyDatabases(
  root: string,
  names: string[],
  work: string,
  signal: AbortSignal | undefined,
): Promise<Map<string, string>> {
  const copies = new Map<string, string>()
  // These never change once they are there, and keep their very bytes.
  const kept = `${nameBelow(root, 'feature.files.data')}/`
  const knowledge = nameBelow(root, 'feature.knowledgebase.data')
  const isIndex = (name: string) => path.posix.dirname(path.posix.dirname(name)) === knowledge
  for (const name of names) {
    const place = path.join(root, name)
    if (name.startsWith(kept) || !(await isDatabase(place))) continue
    signal?.throwIfAborted()
    const copy = path.join(work, `${copies.size}.sqlite`)
    try {
      const input = { file: place, target: copy, isOurs: isIndex(name) }
      await runInThread({ task: 'copyDatabase', input }, { signal })
      copies.set(name, copy)
    } catch (error) {
      signal?.throwIfAborted()
      // Damaged, or locked by another program: then its files are taken as they are.
      logger.warn('A database could not be copied through SQLite', { path: place }, error)
    }
  }
  return copies
}

async function isDatabase(file: string): Promise<boolean> {
  try {
    await using handle = await open(file, 'r')
    const { buffer } = await handle.read({ buffer: Buffer.alloc(16) })
    return buffer.toString('latin1') === 'SQLite format 3\0'
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return false
    throw error
  }
}
