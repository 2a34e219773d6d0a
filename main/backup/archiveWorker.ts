import { ZipArchive } from 'archiver'
import Database from 'better-sqlite3'
import { once } from 'node:events'
import { createWriteStream } from 'node:fs'
import { mkdir, open, rm, stat, statfs, utimes } from 'node:fs/promises'
import path from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { crc32 } from 'node:zlib'

import { type Entry, openPromise, type ZipFile } from 'yauzl'

/** The heavy work of backups, in a thread of its own: one task, then it ends. */

export interface PackedEntry {
  /** With slashes; of a folder with one at its end. */
  name: string
  /** Where its bytes are now; absent for a folder. */
  place?: string
}

const PIECE_BYTES = 256 * 1024

const tasks = {
  /** A new archive, complete on the disk. What has vanished meanwhile is left out. */
  async pack({ output, entries }: { output: string; entries: PackedEntry[] }): Promise<void> {
    const archive = new ZipArchive({ zlib: { level: 1 } })
    const failed = new AbortController()
    const file = createWriteStream(output, { flags: 'wx', mode: 0o600, flush: true })
    const written = pipeline(archive, file)
    written.catch((error) => failed.abort(error))
    try {
      for (const entry of entries) await add(archive, entry, failed.signal)
      await Promise.race([archive.finalize(), written])
    } catch (error) {
      archive.destroy()
      throw failed.signal.aborted ? failed.signal.reason : error
    }
    await written
  },

  /** Reads every byte and compares it with what the archive says of it; takes out what `wanted` names, or all. */
  async unpack({ file, folder, wanted }: { file: string; folder: string; wanted?: string[] }): Promise<void> {
    const zip = await openPromise(file, { autoClose: false })
    try {
      const entries: Entry[] = []
      // The library refuses names that lead out of the folder, and entries that are larger than they say.
      for await (const entry of zip.eachEntry()) entries.push(entry)
      await assertHarmless(file, folder, entries, wanted)
      const waiting = entries.values()
      const takeTurns = async () => {
        for (const entry of waiting) await unpackEntry(zip, entry, folder, wanted)
      }
      const outcomes = await Promise.allSettled(Array.from({ length: 4 }, takeTurns))
      const failure = outcomes.find((outcome) => outcome.status === 'rejected')
      if (failure) throw failure.reason
    } finally {
      zip.close()
    }
  },

  /** From a connection of its own, in one go: who writes there would make it begin again and again. */
  async copyDatabase({ file, target }: { file: string; target: string }): Promise<void> {
    const database = new Database(file, { fileMustExist: true })
    try {
      await database.backup(target, { progress: () => 0x7fffffff })
    } finally {
      database.close()
    }
  },

  /** Makes one whole file of it, and fails when it is damaged. */
  checkDatabase({ file }: { file: string }): void {
    const database = new Database(file, { fileMustExist: true })
    try {
      const [{ busy }] = database.pragma('wal_checkpoint(TRUNCATE)') as [{ busy: number }]
      if (busy) throw new Error('Backup SQLite database is in use')
      const result = database.pragma('integrity_check', { simple: true })
      if (result !== 'ok') throw new Error(`Backup SQLite integrity check failed: ${String(result)}`)
    } finally {
      database.close()
    }
  },
}
export type ArchiveTasks = typeof tasks
export type ArchiveOrder = {
  [Task in keyof ArchiveTasks]: { task: Task; input: Parameters<ArchiveTasks[Task]>[0] }
}[keyof ArchiveTasks]

/** Bytes done since the last message. */
export type ArchiveProgress = number

let unreported = 0
let reportedAt = 0
function report(bytes: number): void {
  unreported += bytes
  if (Date.now() - reportedAt < 100) return
  reportedAt = Date.now()
  parentPort!.postMessage(unreported satisfies ArchiveProgress)
  unreported = 0
}

// ---- writing ------------------------------------------------------------------------------------------------

async function add(archive: ZipArchive, { name, place }: PackedEntry, signal: AbortSignal): Promise<void> {
  if (place === undefined) {
    const added = once(archive, 'entry', { signal })
    archive.append(Buffer.alloc(0), { name })
    await added
    return
  }
  const file = await openIfThere(place)
  if (!file) return
  try {
    const { size, mode, mtime } = await file.stat()
    const added = once(archive, 'entry', { signal })
    // What is added to it from now on belongs to a later backup, and a log might never end.
    const source =
      size === 0
        ? Buffer.alloc(0)
        : file.createReadStream({ end: size - 1, highWaterMark: PIECE_BYTES, autoClose: false })
    if (!Buffer.isBuffer(source)) source.on('data', (piece) => report(piece.length))
    archive.append(source, { name, mode: mode & 0o777, date: mtime })
    await added
  } finally {
    await file.close()
  }
}

async function openIfThere(place: string) {
  try {
    return await open(place, 'r')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

// ---- reading ------------------------------------------------------------------------------------------------

/** Profiles shrink to a half or a tenth; below this size nobody is harmed by more. */
const MOST_EXPANSION = 200
const ALWAYS_ALLOWED_BYTES = 2 ** 30
const [KIND, REGULAR, FOLDER] = [0o170000, 0o100000, 0o040000]

async function assertHarmless(
  file: string,
  folder: string,
  entries: Entry[],
  wanted: string[] | undefined,
): Promise<void> {
  let [total, needed] = [0, 0]
  for (const entry of entries) {
    const kind = (entry.externalFileAttributes >>> 16) & KIND
    if (kind !== 0 && kind !== REGULAR && kind !== FOLDER) {
      throw new Error(`The backup holds a link or a special file: ${entry.fileName}`)
    }
    total += entry.uncompressedSize
    if (!wanted || wanted.includes(entry.fileName)) needed += entry.uncompressedSize
  }
  const { size } = await stat(file)
  if (total > ALWAYS_ALLOWED_BYTES && total > size * MOST_EXPANSION) {
    throw new Error(`The backup would grow from ${size} to ${total} bytes and is taken for harmful`)
  }
  const { bavail, bsize } = await statfs(folder)
  if (needed * 1.1 > bavail * bsize) {
    throw new Error(`Not enough free space: ${needed} bytes are needed, ${bavail * bsize} are free`)
  }
}

async function unpackEntry(
  zip: ZipFile,
  entry: Entry,
  folder: string,
  wanted: string[] | undefined,
): Promise<void> {
  const target = path.join(folder, entry.fileName)
  const isWanted = !wanted || wanted.includes(entry.fileName)
  if (entry.fileName.endsWith('/')) {
    if (isWanted) await mkdir(target, { recursive: true, mode: 0o700 })
    return
  }
  let sum = 0
  const check = new Transform({
    transform(piece: Buffer, _, done) {
      sum = crc32(piece, sum)
      report(piece.length)
      done(null, isWanted ? piece : undefined)
    },
  })
  const source = await zip.openReadStreamPromise(entry)
  if (isWanted) {
    await mkdir(path.dirname(target), { recursive: true, mode: 0o700 })
    const mode = 0o600 | ((entry.externalFileAttributes >>> 16) & 0o777)
    // Never over another one: a name may stand there twice, or differ only in a way that this disk ignores.
    await pipeline(source, check, createWriteStream(target, { flags: 'wx', mode, flush: true }))
    const time = entry.getLastModDate()
    await utimes(target, time, time)
  } else {
    check.resume()
    await pipeline(source, check)
  }
  if (sum !== entry.crc32) {
    await rm(target, { force: true })
    throw new Error(`The backup is damaged: ${entry.fileName}`)
  }
}

const { task, input } = workerData as ArchiveOrder
await (tasks[task] as (input: unknown) => unknown)(input)
