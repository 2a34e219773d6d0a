import Database from 'better-sqlite3'
import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync } from 'node:fs'
import { copyFile, cp, mkdir, readdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'

import { extractAgentSessionId } from '@shared/data/agent'
import { backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../../core/application'
import { fsyncDirectoryOf } from '../../core/atomicFiles/atomicWrite'
import { untilFree } from '../../core/atomicFiles/heldFiles'
import { isNodeError, isThere } from '../../core/fs'
import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { isCopyOfHere } from '../../data/db/carriedKeys'
import { topicService } from '../../data/topic/TopicService'
import type { ThreadOptions } from '../../files/archive/archiveThread'
import { findIdsInNotes } from '../../files/store/notePictures'
import { isOwnEntry, isRealFolder, readEarlierFiles } from '../../services/userData/ownEntries'
import { readInThread } from '../failures'
import { type BackupMetadata, isLegacyLayout, isSlim, readDirectBackupMetadata } from '../metadata'
import { findServices, WRITERS } from '../writers'
import {
  type FileResource,
  type MigrationChain,
  readAppliedChain,
  type RestoreJournal,
  writeRestoreJournal,
} from './journal'
import { chainIsBundledPrefix, fingerprintOf } from './liveDatabase'
import { calmStrangeFiles, dropTriggers } from './strangeBackup'
import { archivedTranscripts, stagedTranscripts } from './transcripts'

const logger = loggerService.withContext('BackupManager')

/** Long enough for an answer that is almost there. */
const DRAIN_TIMEOUT_MS = 15_000

/** A backup beside the live data, checked and complete. Nothing is changed before `commitRestore`. */
export interface StagedRestore {
  restoreId: string
  folder: string
  /** The database that will take the place of the live one. */
  workPath: string
  chain: MigrationChain
  /** Made neither here nor by the person, as far as is known. */
  isStrange: boolean
  fileResources: FileResource[]
}

export async function stageRestore(
  archive: string,
  options: ThreadOptions,
  isOwn = false,
): Promise<StagedRestore> {
  const restoreId = randomUUID()
  const folder = path.join(application.getPath('feature.backup.restore.staging'), restoreId)
  await mkdir(folder, { mode: 0o700 })
  try {
    const content = path.join(folder, 'content')
    await mkdir(content)
    await readInThread({ task: 'unpack', input: { file: archive, folder: content } }, options)
    const metadata = await readDirectBackupMetadata(content)
    const workPath = path.join(folder, 'work.sqlite')
    const data = path.join(content, 'Data')
    await mkdir(data, { recursive: true })
    const databaseName = toDataRelative(application.getPath('app.database.file'))!
    const database = path.join(isLegacyLayout(metadata) ? content : data, databaseName)
    if (!existsSync(database)) {
      throw new IpcError(backupErrorCodes.INCOMPLETE, 'The backup holds no database')
    }
    await untilFree(() => rename(database, workPath))
    const chain = await validateStagedDatabase(workPath, options)
    dropTriggers(workPath)
    // Before its keys are among those of this computer.
    const isStrange = !isOwn && !isCopyOfHere(workPath)
    if (bringsFiles(metadata)) {
      if (isStrange) await calmStrangeFiles(data)
      await keepPicturesOfNotes(data)
      const transcripts = path.join(data, archivedTranscripts())
      if (isRealFolder(transcripts)) await untilFree(() => rename(transcripts, stagedTranscripts(folder)))
    }
    const fileResources = [
      ...(isLegacyLayout(metadata) ? [await stageClaudeState(folder, content)] : []),
      ...(bringsFiles(metadata) ? await createDataJournalResources(folder, data) : []),
    ]
    await syncFolders(folder)
    return { restoreId, folder, workPath, chain, isStrange, fileResources }
  } catch (error) {
    await discardRestore({ folder })
    throw error
  }
}

export const discardRestore = ({ folder }: Pick<StagedRestore, 'folder'>): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 5 })

/**
 * Orders the next start to take the staged data. Nobody writes from now on, since whatever came now would be lost; so
 * the program must start anew at once. When this fails, all goes on as before.
 */
export async function commitRestore(
  { restoreId, folder, chain, fileResources }: StagedRestore,
  switchedOff: boolean,
): Promise<void> {
  const writers = findServices(WRITERS)
  const holds = writers.map((writer) => writer.pause('restore'))
  try {
    const drained = await Promise.all(
      writers.map((writer) => writer.drainInFlight({ timeoutMs: DRAIN_TIMEOUT_MS })),
    )
    const busy = drained.flatMap(({ stragglerIds }) => stragglerIds)
    if (busy.length > 0) {
      const names = [...new Set(busy.flatMap((id) => nameOfTopic(id) || []))].join(', ')
      throw new Error(names ? t('backup.still_working_on', { names }) : t('backup.still_working'))
    }
    application.getReady('CacheService')?.flushPersistForBackup()
    holds.push(await application.get('DbService').stopWrites())
    const database = application.getPath('app.database.file')
    writeRestoreJournal({
      restoreId,
      state: 'staged',
      switchedOff,
      db: {
        fingerprint: await fingerprintOf(database),
        chain,
        aside: asidePathOf(folder, toUserDataRelative(database)),
      },
      fileResources,
    } satisfies RestoreJournal)
  } catch (error) {
    for (const hold of holds.toReversed()) hold.dispose()
    throw error
  }
}

/** Of the chat or session that is being answered; other work has no name that people know. */
function nameOfTopic(workId: string): string | undefined {
  const id = workId.replace(/^(?:dispatch|chat-continuation|naming):/, '')
  const sessionId = extractAgentSessionId(id)
  try {
    return sessionId ? agentSessionService.getById(sessionId).name : topicService.getById(id).name
  } catch {
    return undefined // It is a job.
  }
}

// ---- the database ---------------------------------------------------------------------------------------------

async function validateStagedDatabase(file: string, options: ThreadOptions): Promise<MigrationChain> {
  await readInThread({ task: 'checkDatabase', input: { file } }, options)
  const database = new Database(file, { fileMustExist: true })
  let chain: MigrationChain
  try {
    chain = readAppliedChain(database)
  } finally {
    database.close()
  }
  if (chain.length === 0) throw new Error('Backup SQLite migration chain is empty')
  // The next start would refuse it, and the user would wonder.
  if (!chainIsBundledPrefix(chain))
    throw new IpcError(
      backupErrorCodes.UNSUPPORTED_VERSION,
      'The backup was made with a newer version of the application',
    )
  if (existsSync(`${file}-wal`) || existsSync(`${file}-shm`)) {
    throw new Error('Backup SQLite database could not be sealed without WAL sidecars')
  }
  return chain
}

// ---- files ------------------------------------------------------------------------------------------------------

/** An archive with the database alone says nothing of files, so they stay as they are. */
const bringsFiles = (metadata: BackupMetadata): boolean => !isSlim(metadata) && metadata.resources.data

/**
 * Every entry of ours comes to hold what the archive has of it, also nothing. What somebody else keeps in the data
 * folder stays, and gets what it lacks: notes may have lain there before the program came.
 */
export async function createDataJournalResources(folder: string, staged: string): Promise<FileResource[]> {
  const live = application.getPath('app.userdata.data')
  const earlier = readEarlierFiles(application.getPath('app.userdata'))
  const isOurs = (name: string) => isOwnEntry('Data', name) && !earlier.has(`Data/${name}`)
  const names = new Set(await readdir(staged))
  for (const name of existsSync(live) ? await readdir(live) : []) {
    if (names.has(name) || isReservedDataRelativePath(name) || !isOurs(name)) continue
    if (!isRealFolder(path.join(live, name))) continue
    await mkdir(path.join(staged, name), { mode: 0o700 })
    names.add(name)
  }
  const resources: FileResource[] = []
  for (const name of [...names].toSorted((a, b) => (a < b ? -1 : 1))) {
    if (isReservedDataRelativePath(name)) continue
    const isForeign = isThere(path.join(live, name)) && !isOurs(name)
    if (isForeign)
      logger.warn('[restoreDirect] An entry that is not of the application keeps its content', { name })
    for (const place of isForeign ? await listMissing(staged, live, name) : [name]) {
      const stats = lstatSync(path.join(staged, place))
      if (!stats.isDirectory() && !stats.isFile()) {
        throw new Error(`Backup Data entry is not a regular file or directory: ${place}`)
      }
      resources.push(
        createJournalResource({
          restoreDir: folder,
          stagingPath: path.join(staged, place),
          livePath: path.join(live, place),
          directory: stats.isDirectory(),
          isOurs: isOurs(name),
        }),
      )
    }
  }
  return resources
}

/** What a folder lacks of the backup, at any depth. */
async function listMissing(staged: string, live: string, name: string): Promise<string[]> {
  if (!isThere(path.join(live, name))) return [name]
  if (![staged, live].every((root) => isRealFolder(path.join(root, name)))) return []
  const inner = await readdir(path.join(staged, name))
  return (await Promise.all(inner.map((each) => listMissing(staged, live, path.join(name, each))))).flat()
}

function createJournalResource({
  restoreDir,
  stagingPath,
  livePath,
  directory,
  isOurs,
}: {
  restoreDir: string
  stagingPath: string
  livePath: string
  directory: boolean
  isOurs: boolean
}): FileResource {
  const paths = { stagingPath: toUserDataRelative(stagingPath), livePath: toUserDataRelative(livePath) }
  // Services make their folders and files until the very end, and those must not be in the way.
  if (!isOurs && !isThere(livePath)) return { kind: directory ? 'dir-add' : 'blob-add', ...paths }
  return { kind: 'overwrite', ...paths, asidePath: asidePathOf(restoreDir, paths.livePath) }
}

/** Notes in a folder of their owner's stay as they are, and go on showing what was put into them since the backup. */
async function keepPicturesOfNotes(staged: string): Promise<void> {
  if (!application.get('PreferenceService').get('feature.notes.path')) return
  const live = application.getPath('feature.files.data')
  const target = path.join(staged, toDataRelative(live)!)
  try {
    const shown = await findIdsInNotes()
    await mkdir(target, { recursive: true })
    for (const name of await readdir(live)) {
      const isMissing = shown.has(path.parse(name).name.toLowerCase()) && !isThere(path.join(target, name))
      if (isMissing) await copyFile(path.join(live, name), path.join(target, name))
    }
  } catch (error) {
    // Their disk may not be there. That is no reason to refuse everything else.
    logger.warn('The pictures of notes could not be looked for', error)
  }
}

/** Earlier archives had it beside the data. */
async function stageClaudeState(folder: string, content: string): Promise<FileResource> {
  const source = path.join(content, '.claude')
  if (!isRealFolder(source)) throw new Error('Backup is missing its application .claude directory')
  const staged = path.join(folder, 'claude')
  // Skills come from their own library.
  await cp(source, staged, { recursive: true, filter: (place) => place !== path.join(source, 'skills') })
  return createJournalResource({
    restoreDir: folder,
    stagingPath: staged,
    livePath: application.getPath('feature.agents.claude.root'),
    directory: true,
    isOurs: true,
  })
}

// ---- paths ------------------------------------------------------------------------------------------------------

const asidePathOf = (folder: string, livePath: string): string =>
  toUserDataRelative(path.join(folder, 'aside', livePath))

function relativeWithin(root: string, place: string): string | undefined {
  const relative = path.relative(root, place)
  const leaves = relative === '' || relative === '..' || relative.startsWith(`..${path.sep}`)
  return leaves || path.isAbsolute(relative) ? undefined : relative
}

function toUserDataRelative(place: string): string {
  const relative = relativeWithin(application.getPath('app.userdata'), place)
  if (relative === undefined) throw new Error(`Restore path is outside userData: ${place}`)
  return relative
}

const toDataRelative = (place: string) => relativeWithin(application.getPath('app.userdata.data'), place)

/** These have a way of their own, or belong to this computer. */
export function isReservedDataRelativePath(name: string): boolean {
  const database = toDataRelative(application.getPath('app.database.file'))
  const journal = toDataRelative(application.getPath('feature.backup.restore.file'))!
  const claude = toDataRelative(application.getPath('feature.agents.claude.root'))
  return (
    [database, `${database}-wal`, `${database}-shm`, journal, `${journal}.tmp`, claude].includes(name) ||
    name.startsWith(`${journal}.corrupt-`) ||
    name.startsWith('secret-keys.json')
  )
}

/** The files are on the disk already; this is for their names. */
async function syncFolders(folder: string): Promise<void> {
  await fsyncDirectoryOf(path.join(folder, 'what it holds'))
  try {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (entry.isDirectory()) await syncFolders(path.join(folder, entry.name))
    }
  } catch (error) {
    if (!isNodeError(error, 'ENOENT')) throw error
  }
}
