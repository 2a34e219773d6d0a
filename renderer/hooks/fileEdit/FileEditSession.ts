import { createFilePathHandle, type FileHandle, type FileVersion } from '@shared/data/file'
import { toLineFeeds } from '@shared/utils/toLineFeeds'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { isDeepEqual } from '@renderer/services/shareStructure'

import { encodeFileText, readFile } from './fileText'
import { type FileEditModel, saveDraft } from './saveDraft'

const logger = loggerService.withContext('useFileEditSession')

const SAVE_AFTER_MS = 800
/** Delay before the next save after a failed one, or after one that stored the text but not its metadata. */
const RETRY_MS = 5000

export interface FileEditState {
  /** Current location of the file, which may be moved while it is edited. */
  handle: FileHandle
  /**
   * The edited text; undefined until the file is read. For an editor that is slow to write its text, the last one it
   * wrote.
   */
  draft: string | undefined
  /** Changes whenever `draft` comes from the disk and not from an editor. */
  loads: number
  /** Error for a file that can't be read or edited. */
  readError: unknown
  isDirty: boolean
  isSaving: boolean
  conflict: boolean
  lastWriteError: unknown
}

/** Unsaved text of a window that closes, sent to the main process in one message. */
interface UnsavedText {
  handle: FileHandle
  data: Uint8Array<ArrayBuffer>
  /** Version of the file on which the text is based. Absent if the file was changed elsewhere. */
  expectedVersion?: FileVersion
  /** The text of a save that is still running. */
  underway?: Uint8Array<ArrayBuffer>
  /** Name under which the main process already keeps this text, or an earlier one. */
  keptAs?: string
  /** Called when the text is in the file, for a window that stays open after all. Until then nothing else is saved. */
  onStored: () => Promise<void>
}

/** The edited files of this window, keyed by path or entry id. */
const sessions = new Map<string, FileEditSession>()
/** All sessions, even those that no view shows: a hidden view returns to its session, wherever the file is by then. */
const everySession = new Set<WeakRef<FileEditSession>>()

let lastNew = 0
const keyOf = (handle: FileHandle) =>
  handle.kind === 'path' ? handle.path.replaceAll('\\', '/') : `entry:${handle.entryId}`

/** Edit session of a text file in this window. All views of a file share it, and so always show the same text. */
export class FileEditSession {
  private model: FileEditModel | undefined
  private state: FileEditState
  private views = 0
  private loads = 0
  private timer: { due: number; id: number } | undefined
  private saving: Promise<void> | undefined
  private loading: Promise<void> | undefined
  /** Reads the text of an editor that has changed since its text was last read. */
  private readDraft: (() => string) | undefined
  /** Saving is paused, because the file is being moved or the draft is saved elsewhere. */
  private isHeld = false
  /** Key of a file that is still being created. Its intended path may belong to another file. */
  private newKey: string | undefined
  private readonly keptAs = crypto.randomUUID()
  /** The draft that the main process keeps, because it can't be saved to its file. */
  private kept: { draft: string; handle: FileHandle } | undefined
  private readonly listeners = new Set<() => void>()

  constructor(
    private handle: FileHandle,
    private readonly acceptsMixedLineEnds = false,
  ) {
    this.state = this.unread()
    everySession.add(new WeakRef(this))
    followMoves()
  }

  /**
   * Starts the session of a file that is still being created: text can be edited now, and is saved once the file
   * exists.
   */
  begin(): void {
    this.hold()
    this.newKey = `new:${(lastNew += 1)}`
    this.enlist()
    this.model = {
      handle: this.handle,
      draft: '',
      // No file has this version, so the first save takes over the one that the file has by then.
      snapshot: { content: '', lineEnding: 'lf', hasBom: false, version: { mtime: 0, size: 0 } },
      conflict: false,
      lastWriteError: null,
      acceptsMixedLineEnds: this.acceptsMixedLineEnds,
    }
    this.publish()
  }

  /** Called with the path of the new file once it exists. */
  settle(path: string): void {
    this.leaveList()
    this.newKey = undefined
    sessions.set(path, this)
    this.release(createFilePathHandle(path))
  }

  /** Key of the session in the list of edited files. */
  get key(): string {
    return this.newKey ?? keyOf(this.handle)
  }

  getState = (): FileEditState => this.state

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  /**
   * Called by each view that shows the file; the returned function closes the view, and the last one saves the draft at
   * once. `storeElsewhere` saves a draft that can't go into its file, because no view shows that any more.
   */
  open(storeElsewhere?: (session: FileEditSession) => Promise<void>): () => void {
    this.views += 1
    this.enlist() // A view that was hidden comes back to the session that it had.
    if (this.views === 1) {
      if (this.model) void this.refresh()
      else void this.loadOnce()
    }
    return () => {
      this.take()
      this.views -= 1
      if (this.views === 0) void this.close(storeElsewhere)
    }
  }

  private async close(storeElsewhere: Parameters<FileEditSession['open']>[0]): Promise<void> {
    await this.save()
    if (this.views === 0 && this.state.isDirty && !this.isHeld) await storeElsewhere?.(this)
    if (this.views === 0 && !this.state.isDirty) this.leaveList()
  }

  /** Sets the edited text, or a function that reads it when it is saved, for editors that are slow to write it. */
  setDraft = (text: string | (() => string)): void => {
    if (!this.model) return
    if (typeof text === 'string') {
      this.readDraft = undefined
      this.model.draft = this.withOwnLineEnds(text)
    } else {
      this.readDraft = text
    }
    this.publish()
    this.saveAfter(SAVE_AFTER_MS)
  }

  /** Reads the text from the editor, for instance before that unmounts. */
  take = (): void => {
    const read = this.readDraft
    this.readDraft = undefined
    if (!read || !this.model) return
    this.model.draft = this.withOwnLineEnds(read())
    this.publish()
  }

  /** Saves the draft. Resolves when nothing more can be saved now; the state has the result. */
  save = async (): Promise<void> => {
    this.stopTimer()
    this.take()
    const { model } = this
    if (!model || this.isHeld) return
    if (!this.saving) {
      this.saving = saveDraft(model, this.publish).finally(() => {
        this.saving = undefined
        this.publish()
        this.keepUnsaved()
        const { isDirty, conflict, lastWriteError } = this.state
        if (isDirty && !conflict) this.saveAfter(lastWriteError ? RETRY_MS : SAVE_AFTER_MS)
      })
      this.publish()
    }
    await this.saving
  }

  /** Reads the file from the disk and discards the draft. */
  reload = (): Promise<void> => this.load()

  /**
   * Reads the file again after a change on the disk, or saves if there is unsaved text. If `changedAt`, the time of the
   * change, is known, a change by this session itself is recognized without reading.
   */
  refresh = async (changedAt?: number): Promise<void> => {
    const { model } = this
    if (!model || this.saving || this.isHeld || model.snapshot.version.mtime === changedAt) return
    if (this.state.isDirty) return this.save()
    const { snapshot } = model
    try {
      const disk = await this.read(model.handle)
      // Something may have been typed or saved meanwhile, so that `disk` is outdated.
      if (model !== this.model || model.snapshot !== snapshot || this.saving || this.isHeld) return
      if (this.readDraft || model.draft !== model.snapshot.content) return await this.save()
      if (disk.content !== model.draft) this.loads += 1
      this.model = { ...model, draft: disk.content, snapshot: disk }
      this.publish()
    } catch (error) {
      // The editor keeps its text; the next save reports the problem.
      logger.debug('The file could not be looked at', { handle: model.handle, error })
    }
  }

  /** Resolves a conflict with the draft: the text that was written elsewhere is lost. */
  overwrite = async (): Promise<void> => {
    const { model } = this
    if (!model) return
    try {
      model.snapshot = await this.read(model.handle)
      model.conflict = false
      await this.save()
    } catch (error) {
      model.lastWriteError = error
      this.publish()
    }
  }

  /** Returns the unsaved text and pauses saving, for a window that closes and can't wait for responses. */
  takeUnsaved(): UnsavedText | undefined {
    this.take()
    const { model } = this
    if (!model || (!this.state.isDirty && !this.saving)) return undefined
    const { handle, draft, snapshot, conflict, underway } = model
    const encode = (text: string) => encodeFileText(text, snapshot.lineEnding, snapshot.hasBom)
    this.hold()
    const isKept = this.kept !== undefined
    this.kept = undefined
    return {
      handle,
      ...(isKept && { keptAs: this.keptAs }),
      data: encode(draft),
      ...(!conflict && { expectedVersion: snapshot.version }),
      ...(this.saving && underway !== undefined && { underway: encode(underway) }),
      onStored: async () => {
        await this.saving
        const disk = await this.read(handle)
        if (disk.content === draft)
          Object.assign(model, { snapshot: disk, conflict: false, lastWriteError: null })
        this.release()
      },
    }
  }

  /** Has the main process keep a text that can't be saved to its file: it would be lost if this window crashed. */
  private keepUnsaved(): void {
    const { model, handle } = this
    const { isDirty, conflict, lastWriteError } = this.state
    if (this.isHeld || handle.kind !== 'path') return
    const { kept, keptAs: id } = this
    if (!model || !isDirty || (!conflict && !lastWriteError)) {
      this.kept = undefined
      // If this fails, the text becomes a separate note at the next start.
      if (kept)
        ipcApi
          .request('notes.keep_unsaved', { id })
          .catch((error: unknown) => logger.warn('A stored text is still kept', { handle, error }))
      return
    }
    const { draft, snapshot } = model
    if (kept?.draft === draft && kept.handle === handle) return
    const next = (this.kept = { draft, handle })
    const text = {
      path: handle.path,
      data: encodeFileText(draft, snapshot.lineEnding, snapshot.hasBom),
      ...(!conflict && { expectedVersion: snapshot.version }),
    }
    ipcApi.request('notes.keep_unsaved', { id, text }).catch((error: unknown) => {
      logger.error('The unsaved text could not be kept', { handle, error })
      if (this.kept === next) this.kept = kept // The next attempt to store it tries again.
    })
  }

  /** Pauses saving until `release`. */
  hold(): void {
    this.isHeld = true
  }

  /** Resumes saving. `handle` is the new location of a file that was moved. */
  release(handle = this.handle): void {
    this.isHeld = false
    this.handle = handle
    if (this.model) this.model.handle = handle
    this.state = { ...this.state, handle }
    this.publish()
    if (this.state.isDirty) void this.save()
  }

  /** Drops the draft, which was saved elsewhere, and resumes with the text of the file. */
  async giveWay(): Promise<void> {
    await this.load()
    if (this.state.readError) this.model = undefined
    this.release()
  }

  /** Drops the draft of a deleted file, along with the changes that an editor hasn't written yet. */
  discard(): void {
    this.stopTimer()
    this.isHeld = false
    this.model = undefined
    this.readDraft = undefined
    this.state = this.unread()
    this.tell()
    this.keepUnsaved()
  }

  private readonly read = (handle: FileHandle) => readFile(handle, this.acceptsMixedLineEnds)

  private withOwnLineEnds(text: string): string {
    return this.model?.snapshot.lineEnding === 'mixed' ? text : toLineFeeds(text)
  }

  private enlist(): void {
    if (!sessions.has(this.key)) sessions.set(this.key, this)
  }

  private leaveList(): void {
    if (sessions.get(this.key) === this) sessions.delete(this.key)
  }

  /** Reads the file only once: a view that comes back meanwhile must not read it again, over what is typed by then. */
  private loadOnce(): Promise<void> {
    return (this.loading ??= this.load().finally(() => (this.loading = undefined)))
  }

  private async load(): Promise<void> {
    const { handle } = this
    try {
      const snapshot = await this.read(handle)
      const draft = snapshot.content
      this.readDraft = undefined
      this.loads += 1
      const { acceptsMixedLineEnds } = this
      this.model = {
        handle: this.handle,
        draft,
        snapshot,
        conflict: false,
        lastWriteError: null,
        acceptsMixedLineEnds,
      }
      this.publish()
      this.keepUnsaved()
    } catch (error) {
      if (handle !== this.handle) return this.load() // It was moved meanwhile.
      logger.warn('The file could not be opened for editing', { handle: this.handle, error })
      this.state = { ...this.unread(), readError: error }
      this.tell()
    }
  }

  /** Schedules a save, unless an earlier one is due: the text is also saved while somebody types without a pause. */
  private saveAfter(milliseconds: number): void {
    const due = performance.now() + milliseconds
    if (this.timer && this.timer.due <= due) return
    this.stopTimer()
    this.timer = { due, id: window.setTimeout(() => void this.save(), milliseconds) }
  }

  private stopTimer(): void {
    clearTimeout(this.timer?.id)
    this.timer = undefined
  }

  private readonly publish = (): void => {
    if (!this.model) return
    const { handle, draft, snapshot, conflict, lastWriteError } = this.model
    const isDirty = this.readDraft !== undefined || draft !== snapshot.content
    const isSaving = this.saving !== undefined
    const { loads } = this
    const next = { handle, draft, loads, readError: undefined, isDirty, isSaving, conflict, lastWriteError }
    // For an editor that is slow to write its text, nothing changes here with each typed character.
    if (isDeepEqual(this.state, next)) return
    this.state = next
    this.tell()
  }

  private unread(): FileEditState {
    return {
      handle: this.handle,
      draft: undefined,
      loads: this.loads,
      readError: undefined,
      isDirty: false,
      isSaving: false,
      conflict: false,
      lastWriteError: null,
    }
  }

  private tell(): void {
    for (const listener of this.listeners) listener()
  }
}

// ---- all files that are edited ----------------------------------------------------------------------------

/** Returns the edit session of a file, or creates one. Mixed line endings are for editors that preserve each one. */
export function getFileEditSession(
  handle: FileHandle,
  options: { acceptsMixedLineEnds?: boolean } = {},
): FileEditSession {
  const key = keyOf(handle)
  const session = sessions.get(key) ?? new FileEditSession(handle, options.acceptsMixedLineEnds)
  sessions.set(key, session)
  return session
}

/**
 * Starts editing a new file while it is still being created. `wished` is its intended path, which may be taken; `made`
 * resolves to the final one.
 */
export function editNewFile(
  wished: string,
  made: Promise<string>,
  options: { acceptsMixedLineEnds?: boolean } = {},
): FileEditSession {
  const session = new FileEditSession(createFilePathHandle(wished), options.acceptsMixedLineEnds)
  session.begin()
  made.then(
    (path) => session.settle(path),
    () => {}, // The caller that creates the file handles the error and the text.
  )
  return session
}

export const getFileEditSessions = (): readonly FileEditSession[] => [...sessions.values()]

/** Finds the sessions of a file, or of all files below a folder, with their keys. */
function findSessions(path: string): [string, FileEditSession][] {
  return [...everySession].flatMap((reference) => {
    const session = reference.deref()
    if (!session) everySession.delete(reference)
    const key = session?.key
    return key === path || key?.startsWith(`${path}/`) ? [[key, session!]] : []
  })
}

/** Moves a session to the new path of its file. Without one, the file was deleted. */
function changePlace(session: FileEditSession, key: string, place: string | undefined): void {
  const isListed = sessions.get(key) === session
  if (isListed) sessions.delete(key)
  if (place === undefined) return session.discard()
  if (isListed) sessions.set(place, session)
  session.release(createFilePathHandle(place))
}

/**
 * Moves or deletes a file, or a folder with all below it, while saving is paused. `change` resolves to the new path, or
 * to undefined after a deletion. Text that is typed meanwhile is saved to the new path.
 */
export async function changePlaceOfEditedFiles(
  path: string,
  change: () => Promise<string | undefined>,
): Promise<void> {
  const old = path.replaceAll('\\', '/')
  await Promise.all(findSessions(old).map(([, session]) => session.save()))
  const held = findSessions(old)
  for (const [, session] of held) session.hold()
  let next: string | undefined = old
  try {
    next = (await change())?.replaceAll('\\', '/')
  } finally {
    for (const [key, session] of held) changePlace(session, key, next && next + key.slice(old.length))
  }
}

let isFollowing = false

/** Follows files and folders that another window moves: from the first edited file on, even while no view shows it. */
function followMoves(): void {
  if (isFollowing) return
  isFollowing = true
  ipcApi.on('file.moved', (move) => {
    const from = move.from.replaceAll('\\', '/')
    const to = move.to.replaceAll('\\', '/')
    for (const [key, session] of findSessions(from)) changePlace(session, key, to + key.slice(from.length))
  })
}
