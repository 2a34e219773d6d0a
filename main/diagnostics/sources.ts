import { createWriteStream, type Dirent } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'

import { application } from '../core/application'
import { isNodeError } from '../core/fs'
import { loggerService } from '../core/logger'
import { openReadableFileSnapshot, type ReadableFileSnapshot } from '../files/fileSnapshot'
import { createLineJudge, readRawLines, SourceChangedError, type SourceKind, type TimeRange } from './lines'

const logger = loggerService.withContext('Diagnostics')

export type Warning = 'source_changed' | 'source_unreadable' | 'malformed_lines' | 'system_info_incomplete'

/** A file with lines of the wanted time. The program goes on writing it. */
export interface Candidate {
  archiveName: string
  kind: SourceKind
  sourcePath: string
  eligibleBytes: number
  latestAt: number
  malformedLineCount: number
  identity: Pick<ReadableFileSnapshot, 'dev' | 'ino' | 'size'>
}

export async function discoverLogs(range: TimeRange, warnings: Set<Warning>): Promise<Candidate[]> {
  const folder = application.getPath('app.logs')
  const entries = await list(folder, warnings, 'Failed to list application logs for diagnostics')
  const found = []
  for (const entry of entries) {
    if (!entry.isFile() || !logMayOverlapRange(entry.name, range)) continue
    found.push(
      await scanCandidate(path.join(folder, entry.name), `logs/${entry.name}`, 'logs', range, warnings),
    )
  }
  return found.flatMap((candidate) => candidate ?? [])
}

/** By the local day in its name. */
export function logMayOverlapRange(fileName: string, { fromMs, toMs }: TimeRange): boolean {
  const [, year, month, day] = (/(\d{4})-(\d{2})-(\d{2})/.exec(fileName) ?? []).map(Number)
  if (!year || !month || !day) return false
  const start = new Date(year, month - 1, day)
  const isReal = start.getMonth() === month - 1 && start.getDate() === day
  return isReal && start.getTime() <= toMs && new Date(year, month - 1, day + 1).getTime() > fromMs
}

export async function discoverTraces(range: TimeRange, warnings: Set<Warning>): Promise<Candidate[]> {
  const root = application.getPath('feature.trace')
  const found = []
  for (const topic of await list(root, warnings, 'Failed to list persisted traces for diagnostics')) {
    if (!topic.isDirectory()) continue
    const folder = path.join(root, topic.name)
    const problem = 'Failed to list a persisted trace directory for diagnostics'
    for (const entry of await list(folder, warnings, problem)) {
      if (!entry.isFile() || entry.name.endsWith('.tmp')) continue
      const file = path.join(folder, entry.name)
      const modifiedAt = await lstat(file).then(
        ({ mtimeMs }) => mtimeMs,
        () => Infinity, // The scan tells what is wrong with it.
      )
      if (modifiedAt < range.fromMs) continue
      const archiveName = `traces/${toSegment(topic.name)}/${toSegment(path.parse(entry.name).name)}.jsonl`
      found.push(await scanCandidate(file, archiveName, 'traces', range, warnings))
    }
  }
  return found.flatMap((candidate) => candidate ?? [])
}

/** A name that every system can unpack. */
const toSegment = (name: string): string => name.replace(/[^\w-]+/g, '_').slice(0, 100) || '_'

async function list(folder: string, warnings: Set<Warning>, problem: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true })
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return []
    warnings.add('source_unreadable')
    logger.warn(problem, error)
    return []
  }
}

async function scanCandidate(
  sourcePath: string,
  archiveName: string,
  kind: SourceKind,
  range: TimeRange,
  warnings: Set<Warning>,
): Promise<Candidate | undefined> {
  try {
    const snapshot = await openReadableFileSnapshot(sourcePath)
    try {
      const { dev, ino, size } = snapshot
      const facts = { eligibleBytes: 0, latestAt: -Infinity, malformedLineCount: 0 }
      const judge = createLineJudge(kind, range)
      for await (const line of readRawLines(snapshot)) {
        const verdict = judge(line)
        if (verdict === 'malformed') facts.malformedLineCount += 1
        else if (verdict !== undefined) {
          facts.eligibleBytes += line!.length
          facts.latestAt = Math.max(facts.latestAt, verdict)
        }
      }
      if (facts.malformedLineCount > 0) warnings.add('malformed_lines')
      if (facts.eligibleBytes === 0) return undefined
      return { archiveName, kind, sourcePath, identity: { dev, ino, size }, ...facts }
    } finally {
      await snapshot.close()
    }
  } catch (error) {
    warnings.add(error instanceof SourceChangedError ? 'source_changed' : 'source_unreadable')
    logger.warn('Failed to inspect a diagnostic source', { sourcePath }, error)
    return undefined
  }
}

/** The newest of each kind first, then all that still fit, newest first. */
export function selectSourceCandidates(candidates: readonly Candidate[], limitBytes: number): Candidate[] {
  const newestFirst = candidates.toSorted((a, b) => b.latestAt - a.latestAt)
  const heads = newestFirst.filter(
    (candidate, index) => newestFirst.findIndex(({ kind }) => kind === candidate.kind) === index,
  )
  const selected = new Set<Candidate>()
  let left = limitBytes
  for (const candidate of [...heads, ...newestFirst]) {
    if (selected.has(candidate) || candidate.eligibleBytes > left) continue
    selected.add(candidate)
    left -= candidate.eligibleBytes
  }
  return newestFirst.filter((candidate) => selected.has(candidate))
}

/** Copies the lines of the time, and fails unless they are those that were scanned. */
export async function stageSourceCandidate(
  candidate: Candidate,
  range: TimeRange,
  destination: string,
): Promise<void> {
  const { identity, kind, sourcePath } = candidate
  const snapshot = await openReadableFileSnapshot(sourcePath)
  let [bytes, malformed] = [0, 0]
  const judge = createLineJudge(kind, range)
  async function* keptLines() {
    for await (const line of readRawLines(snapshot, identity.size)) {
      const verdict = judge(line)
      if (verdict === 'malformed') malformed += 1
      else if (verdict !== undefined) {
        bytes += line!.length
        yield line!
      }
    }
  }
  try {
    // One that has only grown is still the same.
    const isSame =
      snapshot.dev === identity.dev && snapshot.ino === identity.ino && snapshot.size >= identity.size
    if (!isSame) throw new SourceChangedError()
    await pipeline(Readable.from(keptLines()), createWriteStream(destination, { mode: 0o600 }))
    const isWhole = bytes === candidate.eligibleBytes && malformed === candidate.malformedLineCount
    if (!isWhole) throw new SourceChangedError()
  } catch (error) {
    await rm(destination, { force: true })
    throw error
  } finally {
    await snapshot.close()
  }
}

const CRASH_DEPTH = 3

/** Only listed: a dump holds whatever was in memory. */
export async function collectCrashDumpInventory(range: TimeRange, warnings: Set<Warning>) {
  const files: { createdAt: string; size: number }[] = []
  const visit = async (folder: string, depth: number): Promise<void> => {
    for (const entry of await list(
      folder,
      warnings,
      'Failed to list a crash dump directory for diagnostics',
    )) {
      const place = path.join(folder, entry.name)
      if (entry.isDirectory() && depth < CRASH_DEPTH) await visit(place, depth + 1)
      if (!entry.isFile() || path.extname(entry.name).toLowerCase() !== '.dmp') continue
      try {
        const { mtime, mtimeMs, size } = await lstat(place)
        if (mtimeMs < range.fromMs || mtimeMs > range.toMs) continue
        files.push({ createdAt: mtime.toISOString(), size })
      } catch (error) {
        warnings.add('source_unreadable')
        logger.warn('Failed to inspect a crash dump inventory entry', error)
      }
    }
  }
  await visit(application.getPath('app.crash_dumps'), 0)
  return {
    files: files.toSorted((a, b) => (a.createdAt < b.createdAt ? 1 : -1)),
    totalBytes: files.reduce((sum, { size }) => sum + size, 0),
  }
}
