import fs from 'node:fs/promises'
import path from 'node:path'
import { setImmediate as pause } from 'node:timers/promises'

import {
  type DirectoryTreeOptions,
  type SerializedTreeNode,
  TreeDir,
  TreeDirRoot,
  TreeFile,
  type TreeMutationEvent,
  type TreeNode,
  type TreeNodeStats,
} from '@shared/data/file'

import { Emitter } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { isLinux } from '../../core/platform'
import { type IgnorePredicate, isInPackages, loadGitignorePredicate } from '../listing/ignoreRules'
import { type FolderEntry, readFolder } from '../listing/readFolder'
import { isMissing } from '../pathGuards'
import { FolderWatcher, watchesTrees } from './FolderWatcher'

const logger = loggerService.withContext('DirectoryTree')

/** Programs write a file in several steps, and scripts create thousands. */
const SETTLE_MS = 200
/** Where changes never end, they are shown so often. */
const LONGEST_WAIT_MS = 1000
/** Beyond so many at once the system may have left some out. */
const TRUSTED_EVENTS = 8000
const FOLDERS_AT_ONCE = 8
/** The thread is free again after so many nodes. */
const NODES_AT_ONCE = 200

/** The names in a folder that something has happened to; all of them where the system doesn't say. */
type ChangedNames = Set<string> | 'all'

/**
 * One folder as a tree that follows the disk. Events only tell which folders to read again; where they differ from the
 * tree, the tree changes. So it doesn't matter how many events there were, in which order, and what the tree knew.
 */
export class DirectoryTreeBuilder {
  readonly root: TreeDirRoot
  /** False where the system can't watch the folder: the tree stays as it was read. */
  isLive = true

  private readonly mutations = new Emitter<TreeMutationEvent>()
  readonly onMutation = this.mutations.event
  private readonly endings: readonly string[]
  private readonly maxDepth: number
  private isIgnoredByRules: IgnorePredicate | undefined
  /** Folders that lead elsewhere; nobody looks into them, since they may lead back. */
  private readonly links = new WeakSet<TreeNode>()
  private isReady = false
  private isDisposed = false

  private readonly changed = new Map<string, ChangedNames>()
  private events = 0
  private timer: NodeJS.Timeout | undefined
  private waitingSince = 0
  private work: Promise<void> = Promise.resolve()
  private readonly watcher = new FolderWatcher(
    (folder, name) => this.hear(folder, name),
    (error) => this.stop(error),
  )

  private constructor(
    private readonly rootPath: string,
    private readonly options: DirectoryTreeOptions,
  ) {
    this.root = new TreeDirRoot(rootPath)
    this.maxDepth = options.maxDepth ?? Infinity
    this.endings = (options.extensions ?? []).map((ext) => `.${ext.replace(/^\./, '')}`.toLowerCase())
  }

  static async create(rootPath: string, options: DirectoryTreeOptions = {}): Promise<DirectoryTreeBuilder> {
    const builder = new DirectoryTreeBuilder(path.resolve(rootPath), options)
    try {
      await builder.init()
    } catch (error) {
      builder.dispose()
      throw error
    }
    return builder
  }

  get snapshot(): SerializedTreeNode {
    return this.root.serialize()
  }

  dispose(): void {
    this.isDisposed = true
    clearTimeout(this.timer)
    this.watcher.close()
    this.rootFinder?.close()
    this.mutations.dispose()
  }

  /** For whoever has renamed the file on the disk, so that the windows hear of one change and not of two. */
  rename(oldPath: string, newPath: string): boolean {
    const node = this.root.nodeFromPath(oldPath)
    if (!node?.parent || node.path === newPath) return false
    const before = node.path
    const isDirectory = node.isTreeDir()
    if (!this.isWanted(toNative(newPath), isDirectory)) {
      this.removeNode(node)
      return true
    }
    const displaced = this.root.nodeFromPath(newPath)
    if (displaced && displaced !== node) this.removeNode(displaced)
    if (isDirectory) this.watcher.removeTree(toNative(before))
    node.path = newPath
    this.mutations.fire({ type: 'renamed', oldPath: before, newPath: node.path, basename: node.basename })
    if (isDirectory) this.compareTree(node)
    return true
  }

  /** For whoever has just made something in the folder and can't wait until its events have settled. */
  look(folder: string): void {
    this.queue(() => this.compare(toNative(folder), new Set()))
  }

  // ---- the first look -----------------------------------------------------------------------------------------------

  private async init(): Promise<void> {
    if (this.options.respectGitignore !== false) {
      this.isIgnoredByRules = await loadGitignorePredicate(this.rootPath)
    }
    try {
      const stats = await fs.stat(this.rootPath)
      if (!stats.isDirectory()) throw new Error(`Path is not a directory: ${this.rootPath}`)
      // Below it a folder that can't be read looks empty; this one is what was asked for.
      await (await fs.opendir(this.rootPath)).close()
      await this.readTree(this.root, 1)
    } catch (error) {
      if (!isMissing(error) || !this.options.watchMissingRoot) throw error
      await this.findRoot()
    }
    this.root.walk((node) => {
      if (node.isTreeDir()) node.sortChildren()
    })
    this.isReady = true
  }

  /** Reads the folder and all below it into a node that is still empty. A few at a time leave the thread to others. */
  private async readTree(directory: TreeDir, depth: number): Promise<void> {
    let folders = await this.readInto(directory)
    for (let level = depth + 1; folders.length > 0 && level <= this.maxDepth; level += 1) {
      const below: TreeDir[] = []
      for (let done = 0; done < folders.length; done += FOLDERS_AT_ONCE) {
        const read = folders.slice(done, done + FOLDERS_AT_ONCE).map((folder) =>
          this.readInto(folder).catch((error) => {
            if (!isMissing(error)) throw error
            return [] // Gone again; its parent's events tell of that.
          }),
        )
        below.push(...(await Promise.all(read)).flat())
      }
      folders = below
    }
  }

  /** Gives the folders in it that are to be read next. */
  private async readInto(directory: TreeDir): Promise<TreeDir[]> {
    const folder = toNative(directory.path)
    // First, so that whatever comes while it is read is heard of.
    this.watch(folder)
    const entries = await this.list(folder)
    const nodes = await Promise.all(entries.map((entry) => this.add(directory, entry)))
    return nodes.filter((node) => this.isFollowed(node))
  }

  private isFollowed(node: TreeNode | undefined): node is TreeDir {
    return node instanceof TreeDir && !this.links.has(node)
  }

  /** What the tree shows of a folder. One that nobody may read shows nothing and costs the others nothing. */
  private async list(folder: string): Promise<FolderEntry[]> {
    try {
      const entries = await readFolder(folder)
      return entries.filter(({ name, isDirectory }) => this.isWanted(path.join(folder, name), isDirectory))
    } catch (error) {
      if (isMissing(error)) throw error
      logger.debug(`Failed to read folder: ${folder}`, error as Error)
      return []
    }
  }

  private isWanted(target: string, isDirectory: boolean): boolean {
    const inside = path.relative(this.rootPath, target)
    const isHidden = inside.split(path.sep).some((segment) => segment.startsWith('.'))
    if (isHidden && !this.options.includeHidden) return false
    // The paths of the tree have no other separator than "/".
    if (path.sep === '/' && inside.includes('\\')) return false
    const hasEnding = this.endings.length === 0 || this.endings.includes(path.extname(target).toLowerCase())
    if (!isDirectory && !hasEnding) return false
    if (this.options.withoutPackages && isInPackages(inside)) return false
    return !this.isIgnoredByRules?.(target, isDirectory)
  }

  /** Nothing when nobody wants the tree any more. */
  private async add(
    parent: TreeDir,
    { name, isDirectory, isLink }: FolderEntry,
  ): Promise<TreeNode | undefined> {
    const target = path.join(toNative(parent.path), name)
    const stats = this.options.withStats ? await readStats(target) : undefined
    if (this.isDisposed) return undefined
    const init = { path: target, stats }
    const node = parent.attachChild(isDirectory ? new TreeDir(init) : new TreeFile(init))
    if (isLink) this.links.add(node)
    if (this.isReady) {
      const { kind, basename } = node
      const parentPath = parent.path
      const event = { type: 'added', path: node.path, kind, basename, parentPath } as const
      this.mutations.fire(stats ? { ...event, stats } : event)
    }
    return node
  }

  // ---- changes ------------------------------------------------------------------------------------------------------

  private watch(folder: string): void {
    if (!this.isLive || (watchesTrees && folder !== this.rootPath)) return
    try {
      this.watcher.add(folder, { isRecursive: this.maxDepth > 1 })
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM'].includes(code)) return // Reading the folder says the same.
      // The system has no watches left. A page that asks anew gets a tree that says so.
      if (this.isReady) return this.stop(error as Error)
      logger.warn(`Cannot watch ${this.rootPath}: its tree will not change`, error as Error)
      this.isLive = false
      this.watcher.close()
    }
  }

  private hear(folder: string, name: string | undefined): void {
    if (this.isDisposed) return
    this.events += 1
    const names = this.changed.get(folder) ?? new Set()
    if (name === undefined) this.changed.set(folder, 'all')
    else if (names !== 'all') this.changed.set(folder, names.add(name))

    const now = Date.now()
    if (!this.timer) this.waitingSince = now
    clearTimeout(this.timer)
    const wait = Math.max(0, Math.min(SETTLE_MS, this.waitingSince + LONGEST_WAIT_MS - now))
    this.timer = setTimeout(() => {
      this.timer = undefined
      this.queue(() => this.compareChanged())
    }, wait)
  }

  /** One after another: two that read one folder would both find what is new. */
  private queue(task: () => Promise<void>): void {
    this.work = this.work
      .then(async () => {
        if (!this.isDisposed) await task()
      })
      .catch((error) => this.stop(error as Error))
  }

  private async compareChanged(): Promise<void> {
    if (this.events > TRUSTED_EVENTS) this.compareTree(this.root)
    const changed = [...this.changed]
    this.changed.clear()
    this.events = 0
    for (const [folder, names] of changed) await this.compare(folder, names)
  }

  /** Has all folders read again, from this one down. */
  private compareTree(from: TreeDir): void {
    from.walk((node) => {
      if (node.isTreeDir()) this.hear(toNative(node.path), undefined)
    })
  }

  /** Brings one folder of the tree to where the disk is. */
  private async compare(folder: string, changedNames: ChangedNames): Promise<void> {
    const directory = this.root.nodeFromPath(folder)
    const depth =
      folder === this.rootPath ? 1 : path.relative(this.rootPath, folder).split(path.sep).length + 1
    if (!directory?.isTreeDir() || this.links.has(directory) || depth > this.maxDepth) return
    this.watch(folder)
    let entries: FolderEntry[]
    try {
      entries = await this.list(folder)
    } catch {
      return directory === this.root ? this.loseRoot() : this.removeNode(directory)
    }
    const found = new Map(entries.map((entry) => [entry.name, entry]))
    let nodes = 0
    for (const child of directory.children.values()) {
      const entry = found.get(child.basename)
      if (entry?.isDirectory !== child.isTreeDir()) {
        this.removeNode(child)
        if (++nodes % NODES_AT_ONCE === 0) await pause()
      }
    }
    for (const entry of entries) {
      if (this.isDisposed) return
      const child = directory.children.get(entry.name)
      if (!child) {
        const node = await this.add(directory, entry)
        if (this.isFollowed(node) && depth < this.maxDepth) {
          await this.readTree(node, depth + 1).catch((error) => {
            if (!isMissing(error)) throw error
          })
        }
        if (++nodes % NODES_AT_ONCE === 0) await pause()
      } else if (changedNames === 'all' || changedNames.has(entry.name)) {
        await this.update(child)
      }
    }
  }

  private async update(node: TreeNode): Promise<void> {
    const target = toNative(node.path)
    // On Linux a folder hears of a folder in it only when that one is another now, which nobody watches yet.
    if (isLinux && node.isTreeDir()) {
      this.watcher.removeTree(target)
      this.compareTree(node)
    }
    const stats = this.options.withStats ? await readStats(target) : undefined
    if (!stats || (node.stats?.mtime === stats.mtime && node.stats.size === stats.size)) return
    node.stats = stats
    this.mutations.fire({ type: 'updated', path: node.path, stats })
  }

  private removeNode(node: TreeNode): void {
    if (node.isTreeDir()) this.watcher.removeTree(toNative(node.path))
    if (node.remove()) this.mutations.fire({ type: 'removed', path: node.path })
  }

  /** Its last word: the windows may ask for a new tree. */
  private stop(error: Error): void {
    if (this.isDisposed) return
    logger.error(`Watcher reported fatal error on ${this.rootPath} — disposing builder`, error)
    this.mutations.fire({ type: 'stopped', message: error.message })
    this.dispose()
  }

  // ---- a folder that isn't there ------------------------------------------------------------------------------------

  private rootFinder: FolderWatcher | undefined

  private async loseRoot(): Promise<void> {
    this.watcher.close()
    for (const child of this.root.children.values()) this.removeNode(child)
    await this.findRoot()
  }

  /** Fills the tree when the folder is there, else watches the one in which it, or a folder on the way, would appear. */
  private async findRoot(): Promise<void> {
    for (;;) {
      const nearest = await findNearestExistingDirectory(this.rootPath)
      this.rootFinder?.close()
      if (this.isDisposed) return
      if (nearest === this.rootPath) return this.readTree(this.root, 1)
      let willLook = false
      const look = async () => {
        willLook = false
        if ((await findNearestExistingDirectory(this.rootPath)) !== nearest) await this.findRoot()
      }
      this.rootFinder = new FolderWatcher(
        () => {
          if (!willLook) this.queue(look)
          willLook = true
        },
        (error) => this.stop(error),
      )
      this.rootFinder.add(nearest)
      // It may have come before anybody watched.
      if ((await findNearestExistingDirectory(this.rootPath)) === nearest) return
    }
  }
}

const toNative = (treePath: string) => path.normalize(treePath)

async function readStats(file: string): Promise<TreeNodeStats | undefined> {
  try {
    const { mtimeMs, birthtimeMs, size } = await fs.stat(file)
    return { mtime: Math.floor(mtimeMs), birthtime: Math.floor(birthtimeMs || mtimeMs), size }
  } catch {
    return undefined // Gone already, or a link that leads nowhere.
  }
}

async function findNearestExistingDirectory(target: string): Promise<string> {
  for (let folder = target; ; folder = path.dirname(folder)) {
    try {
      if ((await fs.stat(folder)).isDirectory()) return folder
    } catch (error) {
      if (!isMissing(error)) throw error
    }
    if (folder === path.dirname(folder)) throw new Error(`No existing directory found above ${target}`)
  }
}
