import { extractAgentSessionId } from '@shared/data/agent'
import type { StreamStatus } from '@shared/data/cache'
import type { UniqueModelId } from '@shared/data/model'
import { parseJSON } from '@shared/utils/parseJson'

import { uuid } from '@renderer/components/kit'
import { cacheService } from '@renderer/services/cache/CacheService'
import { tellFailure } from '@renderer/services/tellFailure'

import type { ComposerDraft } from '../document/draft'
import { dropSentFiles, followupsKeyOf } from '../drafts'

/** A message that is sent when the running answer is there. */
export interface Followup {
  id: string
  draft: ComposerDraft
  /** Who answers; absent: whoever answers in the conversation. */
  modelIds?: UniqueModelId[]
  /** Folders whose files needn't be copied for the reader. */
  accessiblePaths?: readonly string[]
}

interface State {
  items: readonly Followup[]
  isPaused: boolean
  /** The answer was stopped for which these waited. They go on with the next one, or when they are told to. */
  isStopped?: boolean
  /** The last answer has failed, or asks for something. They wait also after a restart, which its own status doesn't outlive. */
  heldBy?: 'error' | 'awaiting-approval'
  /** When the answer was complete that a message has followed already: each answer is followed by one. */
  servedAt?: number
}

/** True when the message is on its way. */
export type SendFollowup = (topicId: string, followup: Omit<Followup, 'id'>) => Promise<boolean>

const EMPTY: State = { items: [], isPaused: false }

/** Those of conversations that are shown, and where something waits. */
export const queues = new Map<string, FollowupQueue>()

/**
 * The messages that wait in a conversation, also while it isn't shown and after a restart. Every window has the same; a lock
 * sees to it that only one sends.
 */
export class FollowupQueue {
  #stored: string | null = null
  #state = EMPTY
  #servedAt: number | undefined
  readonly #key: string
  readonly #listeners = new Set<() => void>()
  #stopFollowing: (() => void) | undefined

  constructor(
    /** As the streams of answers name the conversation. */
    private readonly topicId: string,
    private readonly send: SendFollowup,
  ) {
    this.#key = followupsKeyOf(topicId)
    this.#follow()
    cacheService.onSharedCacheReady(() => void this.#beginAnew([undefined]))
  }

  /** The same until it changes. */
  getState = (): State => {
    const stored = localStorage.getItem(this.#key)
    if (stored !== this.#stored) {
      this.#stored = stored
      this.#state = { ...EMPTY, ...(parseJSON(stored ?? '') as State | undefined) }
    }
    return this.#state
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    this.#follow()
    return () => {
      this.#listeners.delete(listener)
      this.#restUnlessNeeded()
    }
  }

  #follow(): void {
    if (this.#stopFollowing) return
    const tell = ({ key }: StorageEvent) => key === this.#key && this.#tell()
    window.addEventListener('storage', tell)
    const stop = cacheService.subscribe(`topic.stream.statuses.${this.topicId}`, () => void this.#goOn())
    this.#stopFollowing = () => {
      window.removeEventListener('storage', tell)
      stop()
    }
    queues.set(this.topicId, this)
    void this.#goOn()
  }

  /** Else every conversation that was ever open would be kept. */
  #restUnlessNeeded(): void {
    if (this.#listeners.size > 0 || this.getState().items.length > 0) return
    this.#stopFollowing?.()
    this.#stopFollowing = undefined
    if (queues.get(this.topicId) === this) queues.delete(this.topicId)
  }

  /** Throws when there is no room for it. */
  enqueue = (followup: Omit<Followup, 'id'>): void =>
    this.#change({ items: [...this.getState().items, { id: uuid(), ...followup }] })

  reorder = (items: readonly Followup[]): void => {
    const present = new Set(this.getState().items.map(({ id }) => id))
    this.#change({ items: items.filter(({ id }) => present.has(id)) })
  }

  /** Something else follows the answer that was complete last. */
  serve = (): void => {
    this.#servedAt = this.#status?.lastCompletedAt
    if (this.getState().isStopped) this.#change({ isStopped: false })
  }

  setPaused = (isPaused: boolean): void => {
    this.#change({ isPaused, isStopped: false })
    if (!isPaused) void this.#beginAnew([undefined, 'aborted', 'error'])
  }

  /** The person stops the answer, and wants nothing else to begin. */
  stop = (): void => {
    if (this.getState().items.length > 0) this.#change({ isStopped: true })
  }

  /** Takes one out; undefined when it has just been sent. */
  take = (id: string): Promise<Followup | undefined> =>
    this.#alone(() => {
      const item = this.getState().items.find((candidate) => candidate.id === id)
      if (item) this.#remove(id)
      return Promise.resolve(item)
    })

  /** Sends one without waiting for the answer. */
  steer = (id: string): Promise<void> =>
    this.#alone(async () => {
      const item = this.getState().items.find((candidate) => candidate.id === id)
      if (item) await this.#sendItem(item)
    })

  /** Sends the first when an answer is complete that none has followed yet. */
  async #goOn(): Promise<void> {
    this.#keepHold()
    if (!this.#isDue()) return
    await this.#alone(async () => {
      const completedAt = this.#isDue()
      if (!completedAt) return
      const [head] = this.getState().items
      this.#change({ servedAt: completedAt })
      await this.#sendItem(head!)
    })
  }

  #keepHold(): void {
    const status = this.#status?.status
    const { items, heldBy } = this.getState()
    // What agents have asked ends with the program.
    if (!status || items.length === 0 || extractAgentSessionId(this.topicId) !== undefined) return
    const holds = status === 'error' || status === 'awaiting-approval' ? status : undefined
    if (holds !== heldBy) this.#change({ heldBy: holds })
  }

  /** Sends the first without an answer that it follows: that one went away with the program, was stopped, or failed. */
  async #beginAnew(after: readonly (StreamStatus['status'] | undefined)[]): Promise<void> {
    const isAlone = () => {
      const { items, isPaused, isStopped, heldBy } = this.getState()
      return items.length > 0 && !isPaused && !isStopped && after.includes(this.#status?.status ?? heldBy)
    }
    if (!isAlone()) return
    await this.#alone(async () => {
      if (isAlone()) await this.#sendItem(this.getState().items[0]!)
    })
  }

  /** When the answer was complete that the first message follows. */
  #isDue(): number | undefined {
    const { items, isPaused, isStopped, servedAt } = this.getState()
    const record = this.#status
    if (items.length === 0 || isPaused || isStopped || record?.status !== 'done') return undefined
    return [servedAt, this.#servedAt].includes(record.lastCompletedAt) ? undefined : record.lastCompletedAt
  }

  get #status(): StreamStatus | undefined | null {
    return cacheService.getShared(`topic.stream.statuses.${this.topicId}`)
  }

  async #sendItem({ id, ...followup }: Followup): Promise<void> {
    this.serve()
    // Whoever refuses it says why.
    const isSent = await this.send(this.topicId, followup).catch((error: unknown) => {
      tellFailure(error, 'chat.input.send_failed', 'A queued message could not be sent')
      return false
    })
    if (!isSent) return
    this.#remove(id)
    dropSentFiles(followup.draft)
  }

  #remove(id: string): void {
    this.#change({ items: this.getState().items.filter((item) => item.id !== id) })
  }

  #change(change: Partial<State>): void {
    const next = { ...this.getState(), ...change }
    if (next.items.length === 0 && !next.isPaused) localStorage.removeItem(this.#key)
    else localStorage.setItem(this.#key, JSON.stringify(next))
    this.#tell()
    this.#follow()
    void this.#goOn()
    this.#restUnlessNeeded()
  }

  #tell(): void {
    for (const listener of this.#listeners) listener()
  }

  #alone<Result>(work: () => Promise<Result>): Promise<Result> {
    return navigator.locks.request(this.#key, work) as Promise<Result>
  }
}
