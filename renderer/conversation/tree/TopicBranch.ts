import type { DataChangeEffect } from '@shared/data/api'
import { isDataApiNotFoundError } from '@shared/data/api/errors'
import type { BranchMessage, BranchMessagesPage } from '@shared/data/message'
import { toError } from '@shared/utils/errorMessage'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { shareList } from '@renderer/services/shareStructure'

/** What a window knows of the branch of a topic that the reader is on. */
export interface BranchView {
  /** Oldest first; without the beginning while there is more. */
  items: readonly BranchMessage[]
  hasOlder: boolean
  activeNodeId: string | null
  /** False until it was read, and again when it has changed while nobody looked. */
  isCurrent: boolean
  error: Error | undefined
}

const PAGE_SIZE = 50
/** Of what nobody waits for at the screen, or for which they wait long anyway. */
const LARGE_PAGE_SIZE = 100
/** Who writes reads it again, too; the notice of it comes a moment earlier. */
const GRACE_MS = 50

const MOST_ADDED = 20

const EMPTY: BranchView = {
  items: [],
  hasOlder: false,
  activeNodeId: null,
  isCurrent: false,
  error: undefined,
}

/**
 * The messages of one branch, read from the newest back. A conversation may have tens of thousands: when something changes,
 * only its newest page is read again, and those older messages that the change names.
 */
export class TopicBranch {
  view = EMPTY
  private readonly listeners = new Set<() => void>()
  /** Messages that have changed since they were read. */
  private outdated = new Set<string>()
  /** Counts what makes a read that is on its way worthless. */
  private changes = 0
  private reading: Promise<void> | undefined
  private growing: Promise<unknown> | undefined
  private readTimer: number | undefined

  constructor(
    private readonly topicId: string,
    private readonly pageSize = PAGE_SIZE,
  ) {}

  get isShown(): boolean {
    return this.listeners.size > 0
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  getView = (): BranchView => this.view

  /** Resolves when the branch is known as it is stored now, or the view says why it can't be. */
  refresh = (): Promise<void> => {
    this.changes += 1
    clearTimeout(this.readTimer)
    this.readTimer = undefined
    this.reading ??= this.readUntilCurrent().finally(() => (this.reading = undefined))
    return this.reading
  }

  /** What the window knows before it has read it. */
  change = (update: (view: BranchView) => readonly BranchMessage[]): void => {
    this.changes += 1
    const items = update(this.view)
    this.tell({ items, activeNodeId: items.at(-1)?.message.id ?? null })
  }

  loadOlder = async (): Promise<void> => {
    if (!this.view.hasOlder) return
    this.growing ??= this.grow(this.pageSize, () => true).finally(() => (this.growing = undefined))
    await this.growing
  }

  /** Reads back to a message, or to the time when it was written, and answers whether the branch has it. */
  loadUntil = async (messageId: string, createdAt = ''): Promise<boolean> => {
    const holds = (items: readonly BranchMessage[]) => items.some((item) => isAbout(item, messageId))
    const isEnough = (items: readonly BranchMessage[]) =>
      holds(items) || (items[0]?.message.createdAt ?? '') < createdAt
    while (this.growing) await this.growing
    if (isEnough(this.view.items) || !this.view.hasOlder) return holds(this.view.items)
    this.growing = this.grow(LARGE_PAGE_SIZE, isEnough).finally(() => (this.growing = undefined))
    await this.growing
    return holds(this.view.items)
  }

  loadAll = (): Promise<boolean> => this.loadUntil('')

  noteChange(effects: readonly DataChangeEffect[]): void {
    const own = effects.filter(({ params }) => !params || params['topicId'] === this.topicId)
    if (own.length === 0) return
    for (const { entityIds = [] } of own) entityIds.forEach((id) => this.outdated.add(id))
    if (!this.isShown) this.view = { ...this.view, isCurrent: false }
    else this.readTimer ??= window.setTimeout(this.refresh, GRACE_MS)
  }

  // ---- reading ----------------------------------------------------------------------------------------

  private async readUntilCurrent(): Promise<void> {
    for (;;) {
      const { changes } = this
      const outdated = new Set(this.outdated)
      try {
        const known = this.view.items
        const page = await this.readToKnown(known)
        const joined = await this.mend(joinPage(known, page.items), page.items, outdated)
        if (changes !== this.changes) continue
        outdated.forEach((id) => this.outdated.delete(id))
        const isJoined = joined[0]?.message.id !== page.items[0]?.message.id
        this.tell({
          items: shareList(known, joined),
          hasOlder: isJoined ? this.view.hasOlder : page.nextCursor !== undefined,
          activeNodeId: page.activeNodeId,
          isCurrent: true,
          error: undefined,
        })
        return
      } catch (error) {
        if (changes !== this.changes) continue
        this.tell({ error: toError(error) })
        return
      }
    }
  }

  /** Reads from the end back to what the reader has before them: another branch may leave this one far above. */
  private async readToKnown(known: readonly BranchMessage[]): Promise<BranchMessagesPage> {
    let page = await this.readPage()
    const isKnown = ({ message: first }: BranchMessage) =>
      known.some(({ message: { id } }) => id === first.id || id === first.parentId)
    while (known.length > 0 && page.nextCursor && !isKnown(page.items[0]!)) {
      const older = await this.readPage({ cursor: page.nextCursor, limit: LARGE_PAGE_SIZE })
      page = { ...page, items: [...older.items, ...page.items], nextCursor: older.nextCursor }
    }
    return page
  }

  /** Reads those of the older messages again that have changed. */
  private async mend(
    items: BranchMessage[],
    fresh: readonly BranchMessage[],
    outdated: ReadonlySet<string>,
  ): Promise<BranchMessage[]> {
    const left = new Set(outdated)
    const drop = (read: readonly BranchMessage[]) => {
      for (const { message, siblingsGroup = [] } of read)
        for (const { id } of [message, ...siblingsGroup]) left.delete(id)
    }
    drop(fresh)
    if (items.length === fresh.length || left.size === 0) return items
    await this.findNewNeighbours(items, left)
    let path = items
    for (;;) {
      const at = path.findLastIndex((item) => [...left].some((id) => isAbout(item, id)))
      if (at < 0) return path
      const { items: read } = await this.readPage({ cursor: path[at + 1]!.message.id })
      const below = path.slice(at + 1)
      path = [...joinPage(path.slice(0, at + 1), read), ...below]
      drop(read)
    }
  }

  /** A message that nobody knows may be a new version of one that is shown. */
  private async findNewNeighbours(items: readonly BranchMessage[], ids: Set<string>): Promise<void> {
    const unknown = [...ids].filter((id) => !items.some((item) => isAbout(item, id)))
    for (const id of unknown) {
      ids.delete(id)
      // So many are deleted at once, but never added.
      if (unknown.length > MOST_ADDED) continue
      const message = await dataApiService
        .get('/messages/:id', { params: { id } })
        .catch((error: unknown) => {
          if (isDataApiNotFoundError(error)) return undefined
          throw error
        })
      const neighbour = message && items.find((item) => item.message.parentId === message.parentId)
      if (neighbour) ids.add(neighbour.message.id)
    }
  }

  private async grow(limit: number, isEnough: (older: readonly BranchMessage[]) => boolean): Promise<void> {
    const first = this.view.items[0]?.message.id
    let cursor = first
    let older: BranchMessage[] = []
    do {
      const page = await this.readPage({ cursor, limit })
      older = [...page.items, ...older]
      cursor = page.nextCursor
    } while (cursor && !isEnough(older))
    // Meanwhile the reader may have gone to another branch.
    if (this.view.items[0]?.message.id !== first) return
    this.tell({ items: [...older, ...this.view.items], hasOlder: cursor !== undefined })
  }

  private readPage(query: { cursor?: string; limit?: number } = {}): Promise<BranchMessagesPage> {
    return dataApiService.get('/topics/:topicId/messages', {
      params: { topicId: this.topicId },
      query: { limit: this.pageSize, includeSiblings: true, deferToolOutputs: true, ...query },
    })
  }

  private tell(changes: Partial<BranchView>): void {
    this.view = { ...this.view, ...changes }
    for (const listener of this.listeners) listener()
  }
}

const isAbout = ({ message, siblingsGroup }: BranchMessage, id: string): boolean =>
  message.id === id || siblingsGroup?.some((sibling) => sibling.id === id) === true

/** The end of a branch as it was just read, below as much of what was known as still leads to it. */
function joinPage(known: readonly BranchMessage[], page: readonly BranchMessage[]): BranchMessage[] {
  const first = page[0]?.message
  if (!first) return []
  const same = known.findIndex(({ message }) => message.id === first.id)
  const end = same >= 0 ? same : known.findIndex(({ message }) => message.id === first.parentId) + 1
  return [...known.slice(0, end), ...page]
}

// ---- the branches of a window ---------------------------------------------------------------------------

/** The least recently shown first. */
const branches = new Map<string, TopicBranch>()
/** Of those that nobody looks at; who comes back to one of them finds it as they left it. */
const MOST_MESSAGES_KEPT = 30_000

export function getTopicBranch(topicId: string, pageSize?: number): TopicBranch {
  const branch = branches.get(topicId) ?? new TopicBranch(topicId, pageSize)
  branches.delete(topicId)
  branches.set(topicId, branch)
  let count = 0
  for (const [id, other] of [...branches].toReversed()) {
    count += other.view.items.length
    if (count > MOST_MESSAGES_KEPT && other !== branch && !other.isShown) branches.delete(id)
  }
  return branch
}

dataApiService.onDataChanged(['/topics/:topicId/messages'], (effects) => {
  for (const branch of branches.values()) branch.noteChange(effects)
})
