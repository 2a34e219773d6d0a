import { randomUUID } from 'node:crypto'

import {
  type DirectoryTreeOptions,
  fileErrorCodes,
  type SerializedTreeNode,
  type TreeMutationPayload,
} from '@shared/data/file'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../core/application'
import { BaseService, DependsOn, type Disposable, Injectable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import type { ManagedWindow } from '../services/windows/WindowManager'
import { DirectoryTreeBuilder } from './tree/DirectoryTreeBuilder'

const logger = loggerService.withContext('DirectoryTreeManager')

const MAX_PENDING_MUTATIONS = 10_000
/** A page that is shown again soon finds its tree as it left it. */
const DISPOSE_GRACE_MS = 30_000

/** One folder, watched once for all windows that show it in the same way. */
interface SharedTree {
  builder: Promise<DirectoryTreeBuilder>
  treeIds: Set<string>
  graceTimer?: NodeJS.Timeout
}

/** One window's view of a tree, with numbers of its own. */
interface Consumer {
  windowId: string
  key: string
  /** What has happened since the snapshot, until the window has taken that; absent from then on. */
  pending?: TreeMutationPayload[]
  revision: number
  subscription?: Disposable
}

@Injectable('DirectoryTreeManager')
@DependsOn(['WindowManager'])
export class DirectoryTreeManager extends BaseService {
  private readonly trees = new Map<string, SharedTree>()
  private readonly consumers = new Map<string, Consumer>()
  /** Windows whose pages we listen to. */
  private readonly owners = new Set<string>()
  private isStopped = false

  protected override onInit(): void {
    this.isStopped = false
    const { onWindowDestroyed } = application.get('WindowManager')
    this.registerDisposable(
      onWindowDestroyed(({ id }) => {
        this.owners.delete(id)
        this.disposeAllOf(id)
      }),
    )
  }

  protected override onStop(): void {
    this.isStopped = true
    for (const treeId of this.consumers.keys()) this.disposeTree(treeId)
    for (const key of this.trees.keys()) this.forget(key)
  }

  async create(
    owner: ManagedWindow,
    rootPath: string,
    options?: DirectoryTreeOptions,
  ): Promise<{ treeId: string; revision: 0; snapshot: SerializedTreeNode; isLive: boolean }> {
    const windowId = owner.id
    const treeId = randomUUID()
    const key = `${rootPath}\n${canonicalizeOptions(options)}`
    this.disposeWithPage(owner)
    const tree = this.acquire(key, rootPath, options)
    tree.treeIds.add(treeId)
    const consumer: Consumer = { windowId, key, pending: [], revision: 0 }
    this.consumers.set(treeId, consumer)
    let builder: DirectoryTreeBuilder
    try {
      builder = await tree.builder
    } catch (error) {
      this.disposeTree(treeId)
      throw error
    }
    if (this.isStopped) throw stopped()
    if (!this.consumers.has(treeId)) throw new Error('The window of the directory tree was closed')
    // Nothing may happen between these two lines, or the window would miss it or hear of it twice.
    consumer.subscription = builder.onMutation((event) => {
      consumer.revision += 1
      this.deliver(treeId, consumer, { treeId, revision: consumer.revision, event })
      if (event.type === 'stopped') this.forget(key)
    })
    return { treeId, revision: 0, snapshot: builder.snapshot, isLive: builder.isLive }
  }

  /** The window has taken the snapshot of this revision and wants all that came after. */
  activateTree(treeId: string, revision: number, windowId: string | null): boolean {
    const consumer = this.consumers.get(treeId)
    if (consumer?.windowId !== windowId || revision !== 0) return false
    const { pending = [] } = consumer!
    consumer!.pending = undefined
    for (const payload of pending) this.deliver(treeId, consumer!, payload)
    return true
  }

  async rename(treeId: string, oldPath: string, newName: string, windowId: string | null): Promise<boolean> {
    const builder = await this.findBuilder(treeId, windowId)
    const folder = oldPath.replaceAll('\\', '/').replace(/\/[^/]*$/, '')
    return builder?.rename(oldPath, `${folder}/${newName}`) ?? false
  }

  async look(treeId: string, folder: string, windowId: string | null): Promise<void> {
    const builder = await this.findBuilder(treeId, windowId)
    builder?.look(folder)
  }

  dispose(treeId: string, windowId: string | null): void {
    if (this.consumers.get(treeId)?.windowId === windowId) this.disposeTree(treeId)
  }

  // ---- the working parts --------------------------------------------------------------------------------------------

  /** Of a tree that is this window's. */
  private findBuilder(treeId: string, windowId: string | null): Promise<DirectoryTreeBuilder> | undefined {
    const consumer = this.consumers.get(treeId)
    return consumer?.windowId === windowId ? this.trees.get(consumer.key)?.builder : undefined
  }

  private deliver(treeId: string, consumer: Consumer, payload: TreeMutationPayload): void {
    const { pending, windowId } = consumer
    if (!pending) {
      application.get('IpcApiService').send(windowId, 'file.tree.mutation', payload)
    } else if (pending.length < MAX_PENDING_MUTATIONS) {
      pending.push(payload)
    } else {
      logger.warn(
        `Tree ${treeId} buffered ${pending.length} mutations without activating — disposing the consumer`,
      )
      this.disposeTree(treeId)
    }
  }

  private acquire(key: string, rootPath: string, options: DirectoryTreeOptions | undefined): SharedTree {
    if (this.isStopped) throw stopped()
    const known = this.trees.get(key)
    if (known) {
      clearTimeout(known.graceTimer)
      return known
    }
    const tree: SharedTree = { builder: DirectoryTreeBuilder.create(rootPath, options), treeIds: new Set() }
    this.trees.set(key, tree)
    // Whoever asked hears of the failure; the next one tries again.
    tree.builder.catch(() => {
      if (this.trees.get(key) === tree) this.trees.delete(key)
    })
    return tree
  }

  private disposeTree(treeId: string): void {
    const consumer = this.consumers.get(treeId)
    if (!consumer) return
    consumer.subscription?.dispose()
    this.consumers.delete(treeId)
    const tree = this.trees.get(consumer.key)
    if (tree?.treeIds.delete(treeId) && tree.treeIds.size === 0) {
      tree.graceTimer = setTimeout(() => this.forget(consumer.key), DISPOSE_GRACE_MS).unref()
    }
  }

  private forget(key: string): void {
    const tree = this.trees.get(key)
    this.trees.delete(key)
    clearTimeout(tree?.graceTimer)
    tree?.builder.then(
      (builder) => builder.dispose(),
      () => {}, // It never was.
    )
  }

  /** A page that was loaded anew knows nothing of the trees that it had. */
  private disposeWithPage({ id, window }: ManagedWindow): void {
    if (this.owners.has(id)) return
    this.owners.add(id)
    this.registerDisposable(window.page.on('did-navigate', () => this.disposeAllOf(id)))
    this.registerDisposable(window.page.on('crashed', () => this.disposeAllOf(id)))
  }

  private disposeAllOf(windowId: string): void {
    for (const [treeId, consumer] of this.consumers) {
      if (consumer.windowId === windowId) this.disposeTree(treeId)
    }
  }
}

const stopped = () => new IpcError(fileErrorCodes.DIRECTORY_TREE_STOPPED, 'Folders are no longer watched')

/** The same text for the same wishes, in whatever order they are given. */
function canonicalizeOptions(options: DirectoryTreeOptions = {}): string {
  const given = Object.entries(options).filter(([, value]) => value !== undefined)
  const sorted = given.map(
    ([name, value]) =>
      [name, Array.isArray(value) ? value.toSorted((a, b) => (a < b ? -1 : 1)) : value] as const,
  )
  return JSON.stringify(Object.fromEntries(sorted.toSorted(([a], [b]) => (a < b ? -1 : 1))))
}
