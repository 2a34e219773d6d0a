import { endIfAsked } from '../../core/endWhenAsked.ts'

import Database from 'better-sqlite3'
import {
  closeSync,
  createWriteStream,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { open, statfs } from 'node:fs/promises'
import path from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { crc32, inflateRawSync } from 'node:zlib'

import { type Entry, openPromise, type ZipFile } from 'yauzl'

import { toUnpackedName } from './unpackedName.ts'
import { ZipWriter } from './zipWriter.ts'

/** The heavy work of backups and reports, in a thread of its own: one task, then it ends. */

parentPort!.unref() // It ends by itself when all is done.

export interface PackedEntry {
  /** With slashes; of a folder with one at its end. */
  name: string
  /** Where its bytes are now; absent for a folder. */
  place?: string
}

const tasks = {
  /**
   * A new archive, complete on the disk. What has vanished meanwhile is left out. Where there may be many entries, a file
   * lists them, one a line.
   */
  pack({ output, entries }: { output: string; entries: PackedEntry[] | string }): void {
    const archive = new ZipWriter(output)
    try {
      for (const { name, place } of typeof entries === 'string' ? readEntries(entries) : entries) {
        if (place === undefined) archive.addFolder(name)
        else archive.addFile(name, place, report)
      }
      archive.finish()
    } finally {
      archive.close()
    }
  },

  /** Reads every byte and compares it with what the archive says of it; takes out what `wanted` names, or all. */
  async unpack({ file, folder, wanted }: { file: string; folder: string; wanted?: string[] }): Promise<void> {
    const zip = await openPromise(file, { autoClose: false })
    try {
      const entries: Entry[] = []
      // The library refuses names that lead out of the folder, and entries that are larger than they say.
      for await (const entry of zip.eachEntry()) entries.push(entry)
      await assertHarmless(folder, entries, wanted)
      const written: string[] = []
      const source = openSync(file, 'r')
      try {
        for (const entry of entries) {
          const isWanted = !wanted || wanted.includes(entry.fileName)
          const target = path.join(folder, toUnpackedName(entry.fileName))
          if (!entry.fileName.endsWith('/')) {
            await unpackFile({ zip, source, entry, target: isWanted ? target : undefined })
            if (isWanted) written.push(target)
          } else if (isWanted) mkdirSync(target, { recursive: true, mode: 0o700 })
        }
      } finally {
        closeSync(source)
      }
      await flushAll(written)
    } finally {
      zip.close()
    }
  },

  /**
   * A copy of one moment, while others go on writing. Of a database of ours it has only what is still there: the pages
   * of the file keep much that was deleted. Others may rely on numbers that would change.
   */
  async copyDatabase({
    file,
    target,
    isOurs,
  }: {
    file: string
    target: string
    isOurs: boolean
  }): Promise<void> {
    const database = new Database(file, { fileMustExist: true })
    try {
      if (isOurs) database.prepare('VACUUM INTO ?').run(target)
      // In one go: between two steps a write from elsewhere would make it begin again, and it might never end.
      else await database.backup(target, { progress: () => 0x7fffffff })
    } finally {
      database.close()
    }
    endIfAsked()
    if (isOurs) forgetDeletedTexts(target)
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
type ArchiveTasks = typeof tasks
export type ArchiveOrder = {
  [Task in keyof ArchiveTasks]: { task: Task; input: Parameters<ArchiveTasks[Task]>[0] }
}[keyof ArchiveTasks]

/** Bytes done since the last message. */
export type ArchiveProgress = number

function* readEntries(file: string): Generator<PackedEntry> {
  for (const line of readFileSync(file, 'utf8').trimEnd().split('\n')) yield JSON.parse(line) as PackedEntry
}

/** The full-text index of messages still knows the words of deleted ones, until `upkeep.ts` gets to them. */
function forgetDeletedTexts(file: string): void {
  const database = new Database(file, { fileMustExist: true })
  try {
    // Nobody needs a copy that was not finished.
    for (const setting of ['journal_mode = OFF', 'synchronous = OFF', 'secure_delete = ON'])
      database.pragma(setting)
    const waiting = database.prepare<[], string>(
      `SELECT name FROM sqlite_schema WHERE name LIKE '%_fts_waiting'`,
    )
    for (const table of waiting.pluck().all()) {
      const index = table.replace('_waiting', '')
      database.exec(`DELETE FROM ${table}; INSERT INTO ${index}(${index}) VALUES ('rebuild')`)
    }
  } finally {
    database.close()
  }
}

let unreported = 0
let reportedAt = 0
function report(bytes: number): void {
  unreported += bytes
  if (Date.now() - reportedAt < 100) return
  reportedAt = Date.now()
  endIfAsked()
  parentPort!.postMessage(unreported satisfies ArchiveProgress)
  unreported = 0
}

// ---- reading ------------------------------------------------------------------------------------------------

const [KIND, REGULAR, FOLDER] = [0o170000, 0o100000, 0o040000]

/** How much it grows says nothing: large files that are almost empty shrink to a thousandth. */
async function assertHarmless(folder: string, entries: Entry[], wanted: string[] | undefined): Promise<void> {
  let needed = 0
  for (const entry of entries) {
    const kind = (entry.externalFileAttributes >>> 16) & KIND
    if (kind !== 0 && kind !== REGULAR && kind !== FOLDER) {
      throw new Error(`The backup holds a link or a special file: ${entry.fileName}`)
    }
    if (!wanted || wanted.includes(entry.fileName)) needed += entry.uncompressedSize
  }
  const { bavail, bsize } = await statfs(folder)
  if (needed * 1.1 > bavail * bsize) {
    const problem = `Not enough free space: ${needed} bytes are needed, ${bavail * bsize} are free`
    throw Object.assign(new Error(problem), { code: 'ENOSPC' })
  }
}

interface Unpacking {
  zip: ZipFile
  /** The archive once more, for what is read in one go. */
  source: number
  entry: Entry
  /** Absent: only a look at whether it is whole. */
  target: string | undefined
}

const SMALL_BYTES = 16 * 1024 * 1024

async function unpackFile({ zip, source, entry, target }: Unpacking): Promise<void> {
  if (target) mkdirSync(path.dirname(target), { recursive: true, mode: 0o700 })
  // Never over another one: a name may stand there twice, or differ only in a way that this disk ignores.
  const options = { flag: 'wx', mode: 0o600 | ((entry.externalFileAttributes >>> 16) & 0o777) }
  let sum = 0
  if (Math.max(entry.compressedSize, entry.uncompressedSize) <= SMALL_BYTES) {
    const content = readSmall(source, entry)
    sum = crc32(content)
    report(content.length)
    if (target) writeFileSync(target, content, options)
  } else {
    const check = new Transform({
      transform(piece: Buffer, _, done) {
        sum = crc32(piece, sum)
        report(piece.length)
        done(null, target ? piece : undefined)
      },
    })
    const stream = await zip.openReadStreamPromise(entry)
    if (target) await pipeline(stream, check, createWriteStream(target, { flags: 'wx', mode: options.mode }))
    else await pipeline(stream, check.resume())
  }
  if (sum !== entry.crc32) throw new Error(`The backup is damaged: ${entry.fileName}`)
  if (target) utimesSync(target, entry.getLastModDate(), entry.getLastModDate())
}

/** Streams take many times as long for thousands of small files. */
function readSmall(source: number, entry: Entry): Buffer {
  const read = (size: number, position: number) => {
    const bytes = Buffer.alloc(size)
    if (readSync(source, bytes, 0, size, position) === size) return bytes
    throw new Error(`The backup is damaged: ${entry.fileName}`)
  }
  const header = read(30, entry.relativeOffsetOfLocalHeader)
  const start = entry.relativeOffsetOfLocalHeader + 30 + header.readUInt16LE(26) + header.readUInt16LE(28)
  const packed = read(entry.compressedSize, start)
  if (entry.compressionMethod === 0) return packed
  if (entry.compressionMethod !== 8)
    throw new Error(`The backup is packed in an unknown way: ${entry.fileName}`)
  try {
    // One more than it says is enough to find out that it lies.
    const content = inflateRawSync(packed, { maxOutputLength: entry.uncompressedSize + 1 })
    if (content.length === entry.uncompressedSize) return content
  } catch (error) {
    throw new Error(`The backup is damaged: ${entry.fileName}`, { cause: error })
  }
  throw new Error(`The backup is damaged: ${entry.fileName}`)
}

/** All at the same time: the disk then takes them together. */
async function flushAll(files: string[]): Promise<void> {
  const waiting = files.values()
  const takeTurns = async () => {
    for (const place of waiting) {
      const file = await open(place, 'r+')
      await file.sync().finally(() => file.close())
    }
  }
  await Promise.all(Array.from({ length: 32 }, takeTurns))
}

const { task, input } = workerData as ArchiveOrder
await (tasks[task] as (input: unknown) => unknown)(input)
