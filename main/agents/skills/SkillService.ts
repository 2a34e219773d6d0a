import fs from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import type { Skill, SkillSource } from '@shared/data/skill'
import type { HandlersOf } from '@shared/ipc/define'
import type { SkillSearchResult, skillRoutes, SystemSkill } from '@shared/ipc/skills'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { application } from '../../core/application'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { PROGRAM_VERSION } from '../../core/program'
import { agentGlobalSkillService } from '../../data/agent/AgentGlobalSkillService'
import { isMissing } from '../../files/pathGuards'
import { extractZip, MAX_SKILL_BYTES } from './extractZip'
import { listLocalSkills } from './localSkills'
import { downloadSkill, fetchJson } from './marketplaces/downloadSkill'
import { resolveSkillDirectory } from './marketplaces/repositories'
import { searchSkillMarketplaces } from './marketplaces/search'
import { computeDirectoryHash, DESCRIPTOR, findDescriptor } from './skillFolders'
import { SkillInstaller } from './SkillInstaller'
import { parseSkillMetadata, type SkillMetadata } from './skillMetadata'
import {
  BUILTIN_VERSION_FILE,
  computeBuiltinHash,
  folderKey,
  linkMirror,
  reconcileMirror,
  unlinkMirror,
  writePluginManifest,
} from './skillMirror'
import { buildSystemSkillSources, findSystemSkills } from './systemSkills'

const logger = loggerService.withContext('SkillService')

const MAX_FOLDER_NAME_LENGTH = 80

/** The library of skills that all agents share: a folder for each, and a record. */
@Injectable('SkillService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['DbService'])
export class SkillService extends BaseService {
  private readonly installer = new SkillInstaller()
  /** One change of the library at a time. */
  private readonly mutationLock = new KeyedMutex()
  private reconcileInFlight: Promise<void> | undefined
  private ending = new AbortController()

  protected override onInit(): void {
    this.ending = new AbortController()
  }

  protected override onAllReady(): void {
    void this.installBuiltinSkills()
      .catch((error: unknown) => logger.error('Failed to install built-in skills', { error }))
      .then(() => this.reconcileSkills())
      .catch((error: unknown) => logger.error('Failed to reconcile skills', { error }))
  }

  protected override async onStop(): Promise<void> {
    this.ending.abort()
    await this.change(() => {})
  }

  private get library(): string {
    return application.getPath('feature.agents.skills')
  }
  private readonly getSkillStoragePath = (folderName: string) => path.join(this.library, folderName)
  private readonly change = <T>(work: () => T | Promise<T>) => this.mutationLock.runExclusive('library', work)

  // ---- finding ----------------------------------------------------------------------------------------

  search = (query: string): Promise<SkillSearchResult[]> =>
    searchSkillMarketplaces(query, fetchJson, (marketplace, error) =>
      logger.warn(`Skill search failed at ${marketplace}`, { error }),
    )

  listLocal = (workdir: string) => listLocalSkills(workdir, this.library)

  async discoverSystem(): Promise<SystemSkill[]> {
    const sources = buildSystemSkillSources(application.getPath('sys.home'), process.env)
    const found = await findSystemSkills(sources, this.library)
    const skills = agentGlobalSkillService.listAll()
    return found.map((candidate) => {
      const url = pathToFileURL(candidate.directoryPath).href
      const imported = skills.find(({ source, sourceUrl }) => source === 'system' && sourceUrl === url)
      if (imported) return { ...candidate, status: 'registered', registeredSkillId: imported.id }
      const key = folderKey(sanitizeFolderName(candidate.filename))
      const isTaken = skills.some(({ folderName }) => folderKey(folderName) === key)
      return { ...candidate, status: isTaken ? 'conflict' : 'available' }
    })
  }

  // ---- installing -------------------------------------------------------------------------------------

  /** Of a marketplace: "clawhub:owner/pdf". */
  install(installSource: string): Promise<Skill> {
    return this.withTemporaryFolder(async (temporary) => {
      const skill = await downloadSkill(installSource, temporary, this.ending.signal)
      const installed = await this.installSkillDir(skill.folder, 'marketplace', skill.sourceUrl)
      skill.reportInstall?.()
      return installed
    })
  }

  async installFromZip(zipFilePath: string): Promise<Skill> {
    logger.info('Installing skill from ZIP', { zipFilePath })
    const file = await fs.realpath(zipFilePath)
    return this.withTemporaryFolder(async (temporary) => {
      await extractZip(file, temporary)
      const folder = await resolveSkillDirectory(temporary)
      // A skill that lies at the top of the archive is called as the archive is.
      const fallbackName = folder === (await fs.realpath(temporary)) ? path.parse(file).name : undefined
      return this.installSkillDir(folder, 'zip', pathToFileURL(file).href, { fallbackName })
    })
  }

  async installFromDirectory(directoryPath: string): Promise<Skill> {
    logger.info('Installing skill from directory', { directoryPath })
    const folder = await fs.realpath(directoryPath).catch((cause: unknown) => {
      throw new Error(`Directory not found: ${directoryPath}`, { cause })
    })
    if (!(await fs.stat(folder)).isDirectory()) throw new Error(`Directory not found: ${directoryPath}`)
    return this.installSkillDir(folder, 'local', pathToFileURL(folder).href)
  }

  async importSystem(directoryPath: string): Promise<Skill> {
    const folder = await fs.realpath(directoryPath)
    const candidate = (await this.discoverSystem()).find((skill) => skill.directoryPath === folder)
    if (!candidate) throw new Error(`Directory is not a discovered system skill: ${directoryPath}`)
    const { filename, status, placements } = candidate
    if (status === 'registered') throw new Error(`System skill is already imported: ${filename}`)
    if (status === 'conflict') throw alreadyUsed(filename)
    const namespace = placements[0]?.sourceId ?? null
    const skill = await this.installSkillDir(folder, 'system', pathToFileURL(folder).href, { namespace })
    logger.info('System skill installed from local CLI', { id: skill.id, filename, directoryPath })
    return skill
  }

  /** A newer copy of a skill takes its place; a different one of the same name is refused. */
  private installSkillDir(
    folder: string,
    source: SkillSource,
    sourceUrl: string,
    { namespace = null, fallbackName }: { namespace?: string | null; fallbackName?: string } = {},
  ): Promise<Skill> {
    return this.change(async () => {
      const read = await parseSkillMetadata(folder)
      const metadata = fallbackName && read.name === read.filename ? { ...read, name: fallbackName } : read
      if (metadata.size > MAX_SKILL_BYTES) {
        throw new Error(`Skill too large: ${metadata.size} bytes exceeds ${MAX_SKILL_BYTES}`)
      }
      const wanted = sanitizeFolderName(
        source === 'system' ? metadata.filename : (metadata.slug ?? metadata.name),
      )
      const existing = findCatalogSkillCaseInsensitive(wanted)
      if (existing && !isNewerCopy(existing, source, sourceUrl)) throw alreadyUsed(existing.folderName)
      const stored = await this.findStorageFolderCaseInsensitive(wanted)
      if (!existing && stored && !(await hasSameContent(folder, this.getSkillStoragePath(stored)))) {
        throw alreadyUsed(stored)
      }
      const folderName = existing?.folderName ?? stored ?? wanted
      const destination = this.getSkillStoragePath(folderName)
      await this.installer.install(folder, destination)
      await normalizeSkillMdCasing(destination)
      const facts = { ...toRecord(metadata), sourceUrl }
      const skill = existing
        ? agentGlobalSkillService.update(existing.id, facts)
        : agentGlobalSkillService.insert({ ...facts, folderName, source, namespace, isEnabled: false })
      await linkMirror(folderName)
      return skill
    })
  }

  uninstall(skillId: string): Promise<void> {
    return this.change(async () => {
      const skill = agentGlobalSkillService.getById(skillId)
      if (!skill) throw new Error(`Skill not found: ${skillId}`)
      await this.installer.uninstall(this.getSkillStoragePath(skill.folderName))
      await unlinkMirror(skill.folderName)
      agentGlobalSkillService.deleteById(skillId)
      logger.info('Skill uninstalled', { skillId, folderName: skill.folderName })
    })
  }

  private async withTemporaryFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
    const folder = await fs.mkdtemp(path.join(application.getPath('app.temp'), 'skill-'))
    try {
      return await work(folder)
    } finally {
      await fs
        .rm(folder, { recursive: true, force: true })
        .catch((error: unknown) => logger.warn('Failed to remove a temporary folder', { folder, error }))
    }
  }

  // ---- in step with the disk --------------------------------------------------------------------------

  reconcileSkills(): Promise<void> {
    this.reconcileInFlight ??= this.change(async () => {
      await this.installer.recoverInterruptedInstalls(this.library)
      await writePluginManifest().catch((error: unknown) =>
        logger.warn('Failed to prepare external CLI skill plugin bridge', { error }),
      )
      await this.reconcileLibraryToDb()
      await reconcileMirror()
    }).finally(() => (this.reconcileInFlight = undefined))
    return this.reconcileInFlight
  }

  /** People may put folders there, change and remove them. */
  private async reconcileLibraryToDb(): Promise<void> {
    const folders = await this.listStorageFolders()
    const skills = agentGlobalSkillService.listAll()
    for (const skill of skills) {
      const isThere = folders.some((folderName) => folderKey(folderName) === folderKey(skill.folderName))
      if (!isThere) agentGlobalSkillService.deleteById(skill.id)
    }
    for (const folderName of folders) {
      const known = skills.find((skill) => folderKey(skill.folderName) === folderKey(folderName))
      if (known?.source === 'builtin') continue
      await this.takeUp(folderName, known).catch((error: unknown) =>
        logger.warn('Failed to take up a library folder', { folderName, error }),
      )
    }
  }

  private async takeUp(folderName: string, known: Skill | undefined): Promise<void> {
    const folder = this.getSkillStoragePath(folderName)
    if (!(await findDescriptor(folder))) return
    await normalizeSkillMdCasing(folder)
    const facts = toRecord(await parseSkillMetadata(folder, { calculateSize: false }))
    if (!known) {
      const origin = { source: 'local', sourceUrl: null, namespace: null } as const
      agentGlobalSkillService.insert({ ...facts, ...origin, folderName, isEnabled: false })
    } else if (known.contentHash !== facts.contentHash) agentGlobalSkillService.update(known.id, facts)
  }

  private async listStorageFolders(): Promise<string[]> {
    const entries = await fs.readdir(this.library, { withFileTypes: true })
    return entries
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map((entry) => entry.name)
  }

  private async findStorageFolderCaseInsensitive(folderName: string): Promise<string | undefined> {
    const same = (await this.listStorageFolders()).filter((name) => folderKey(name) === folderKey(folderName))
    if (same.length < 2) return same[0]
    throw new Error(`Multiple library directories conflict by case for "${folderName}": ${same.join(', ')}`)
  }

  // ---- skills that come with the program ----------------------------------------------------------------

  async installBuiltinSkills(): Promise<void> {
    const source = application.getPath('feature.agents.skills.builtin')
    const entries = await fs.readdir(source, { withFileTypes: true }).catch((error: unknown) => {
      if (isMissing(error)) return []
      throw error
    })
    let installed = 0
    for (const { name } of entries.filter((entry) => entry.isDirectory())) {
      try {
        if (await this.syncBuiltinSkill(name, path.join(source, name), PROGRAM_VERSION)) installed++
      } catch (error) {
        logger.error('Failed to sync built-in skill to DB', { folderName: name, error })
      }
    }
    if (installed > 0)
      logger.info('Built-in skills installed', { count: installed, version: PROGRAM_VERSION })
  }

  /** True when files were written. */
  syncBuiltinSkill(folderName: string, sourcePath: string, appVersion: string): Promise<boolean> {
    return this.change(async () => {
      const existing = findCatalogSkillCaseInsensitive(folderName)
      if (existing && existing.source !== 'builtin') {
        throw new Error(
          `Folder name "${folderName}" is already used by a ${existing.source} skill; refusing to overwrite it with a builtin.`,
        )
      }
      const stored = await this.findStorageFolderCaseInsensitive(folderName)
      const name = existing?.folderName ?? stored ?? folderName
      const destination = this.getSkillStoragePath(name)
      const contentHash = await computeBuiltinHash(sourcePath)
      const version = await readShippedVersion(destination)
      const isSame = version !== undefined && (await hasHash(destination, contentHash))
      if (!existing && stored && !isSame) {
        throw new Error(
          `Folder name "${folderName}" conflicts with an existing user-authored library directory "${stored}"`,
        )
      }
      const isStale = !isSame || version !== appVersion
      if (isStale) {
        await this.installer.install(sourcePath, destination)
        await fs.writeFile(path.join(destination, BUILTIN_VERSION_FILE), appVersion)
      }
      if (existing && !isStale && existing.contentHash === contentHash) return false
      const facts = {
        ...toRecord(await parseSkillMetadata(destination, { calculateSize: false })),
        contentHash,
      }
      if (existing) agentGlobalSkillService.update(existing.id, facts)
      else {
        const origin = { source: 'builtin', sourceUrl: null, namespace: null } as const
        agentGlobalSkillService.insert({ ...facts, ...origin, folderName: name, isEnabled: false })
      }
      await linkMirror(name)
      logger.info('Built-in skill synced to DB', { folderName: name, isFirst: !existing, isStale })
      return isStale
    })
  }
}

export const skillHandlers: HandlersOf<typeof skillRoutes> = {
  'skill.list_local': ({ workdir }) => application.get('SkillService').listLocal(workdir),
  'skill.discover_system': () => application.get('SkillService').discoverSystem(),
  'skill.import_system': ({ directoryPath }) => application.get('SkillService').importSystem(directoryPath),
  'skill.search': ({ query }) => application.get('SkillService').search(query),
  'skill.install': ({ installSource }) => application.get('SkillService').install(installSource),
  'skill.install_from_zip': ({ zipFilePath }) => application.get('SkillService').installFromZip(zipFilePath),
  'skill.install_from_directory': ({ directoryPath }) =>
    application.get('SkillService').installFromDirectory(directoryPath),
  'skill.uninstall': ({ skillId }) => application.get('SkillService').uninstall(skillId),
  'skill.reconcile': () => application.get('SkillService').reconcileSkills(),
}

/** Letters of every language stay. */
function sanitizeFolderName(name: string): string {
  const safe = name.replaceAll('\0', '').replaceAll(/[^\p{L}\p{M}\p{N}_-]/gu, '_')
  return Array.from(safe).slice(0, MAX_FOLDER_NAME_LENGTH).join('')
}

const alreadyUsed = (folderName: string) =>
  new Error(`A different skill already uses the folder name: ${folderName}`)

function findCatalogSkillCaseInsensitive(folderName: string): Skill | undefined {
  const same = agentGlobalSkillService
    .listAll()
    .filter((skill) => folderKey(skill.folderName) === folderKey(folderName))
  if (same.length < 2) return same[0]
  const names = same.map((skill) => skill.folderName).join(', ')
  throw new Error(`Multiple catalog skills conflict by case for "${folderName}": ${names}`)
}

/** People who choose a file or folder again mean to bring its skill up to date, wherever it lies now. */
const isNewerCopy = (existing: Skill, source: SkillSource, sourceUrl: string): boolean =>
  existing.source === source &&
  existing.sourceUrl !== null &&
  (existing.sourceUrl === sourceUrl || source === 'zip' || source === 'local')

const hasSameContent = async (one: string, other: string): Promise<boolean> =>
  hasHash(other, await computeDirectoryHash(one))

async function hasHash(folder: string, hash: string): Promise<boolean> {
  return !!(await findDescriptor(folder)) && (await computeBuiltinHash(folder)) === hash
}

async function readShippedVersion(folder: string): Promise<string | undefined> {
  try {
    return (await fs.readFile(path.join(folder, BUILTIN_VERSION_FILE), 'utf8')).trim()
  } catch {
    return undefined // Then its files are written anew.
  }
}

/** The agents' program knows only one spelling. */
async function normalizeSkillMdCasing(folder: string): Promise<void> {
  const file = await findDescriptor(folder)
  if (!file || path.basename(file) === DESCRIPTOR) return
  try {
    await fs.rename(file, path.join(folder, DESCRIPTOR))
  } catch (error) {
    logger.warn('Failed to normalize skill descriptor casing', { folder, error })
  }
}

const toRecord = ({ name, description, author, version, tags, contentHash }: SkillMetadata) => ({
  name,
  description: description ?? null,
  author: author ?? null,
  version: version ?? null,
  tags,
  contentHash,
})
