import { createFilePathHandle, type FileHandle, type FileVersion } from '@shared/data/file'
import { toLineFeeds } from '@shared/utils/toLineFeeds'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { isDeepEqual } from '@renderer/services/shareStructure'

import { encodeFileText, readFile } from './fileText'
import { type FileEditModel, saveDraft } from './saveDraft'

const logger = loggerService.withContext('useFileEditSession')

const SAVE_AFTER_MS = 800
/** After a failure, or when the bytes were stored but something was typed meanwhile. */
const RETRY_MS = 5000

export interface FileEditState {
  /** Where the file is now; it may be moved while it is edited. */
  handle: FileHandle
  /** Undefined until the file is read. Of an editor that writes its text later, this is what it wrote last. */
  draft: string | undefined
  /** Changes whenever `draft` comes from the disk and not from an editor. */
  loads: number
  /** Why the file can't be read or edited. */
  readError: unknown
  isDirty: boolean
  isSaving: boolean
  conflict: boolean
  lastWriteError: unknown
}

/** What a window that closes has still to store, in one message. */
interface UnsavedText {
  handle: FileHandle
  data: Uint8Array<ArrayBuffer>
  /** Absent where somebody else has written another text. */
  expectedVersion?: FileVersion
  /** What is being stored just now. */
  underway?: Uint8Array<ArrayBuffer>
  /** The main process has this text, or an earlier one, under this name. */
  keptAs?: string
  /** For a window that stays after all: this text is in the file now. Until then nothing else is stored. */
  onStored: () => Promise<void>
}

/** All that is edited in this window, by its place. */
const sessions = new Map<string, FileEditSession>()
/** Also those that no view shows now: one that was hidden comes back to its session, wherever the file is by then. */
const everySession = new Set<WeakRef<FileEditSession>>()

let lastNew = 0
const keyOf = (handle: FileHandle) =>
  handle.kind === 'path' ? handle.path.replaceAll('\\', '/') : `entry:${handle.entryId}`

/** The text of one file while views of this window edit it. Two views of a file share it, and so never disagree. */
export class FileEditSession {
  private model: FileEditModel | undefined
  private state: FileEditState
  private views = 0
  private loads = 0
  private timer: { due: number; id: number } | undefined
  private saving: Promise<void> | undefined
  private loading: Promise<void> | undefined
  /** An editor has changed, and not yet been asked for its text. */
  private readDraft: (() => string) | undefined
  /** The file is on its way to another place, or somebody else stores the draft. */
  private isHeld = false
  /** Of a file that is still being made: the place that is wished for it may be that of another one. */
  private newKey: string | undefined
  private readonly keptAs = crypto.randomUUID()
  /** What the main process keeps, since it has no place in the file. */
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

  /** For a file that is still being made: it takes its text from now on, and stores it once it has a place. */
  begin(): void {
    this.hold()
    this.newKey = `new:${(lastNew += 1)}`
    this.enlist()
    this.model = {
      handle: this.handle,
      draft: '',
      // No file is of that time, so that the first text is stored by the version that the disk has by then.
      snapshot: { content: '', lineEnding: 'lf', hasBom: false, version: { mtime: 0, size: 0 } },
      conflict: false,
      lastWriteError: null,
      acceptsMixedLineEnds: this.acceptsMixedLineEnds,
    }
    this.publish()
  }

  /** The new file is there. */
  settle(path: string): void {
    this.leaveList()
    this.newKey = undefined
    sessions.set(path, this)
    this.release(createFilePathHandle(path))
  }

  /** Its name in the list of all that is edited. */
  get key(): string {
    return this.newKey ?? keyOf(this.handle)
  }

  getState = (): FileEditState => this.state

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  /**
   * Called by each view that shows; the last one that leaves has the draft stored at once. `storeElsewhere` is for a draft
   * that has no place in its file any more: nobody would see that.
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

  /** Takes the text, or a way to read it when it is stored: for editors that need time to write it. */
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

  /** Asks the editor for its text, for instance before it goes away. */
  take = (): void => {
    const read = this.readDraft
    this.readDraft = undefined
    if (!read || !this.model) return
    this.model.draft = this.withOwnLineEnds(read())
    this.publish()
  }

  /** Resolves when nothing more can be stored now; the state tells what came of it. */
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

  /** Takes what the disk has, and lets the draft go. */
  reload = (): Promise<void> => this.load()

  /**
   * For whoever hears that the file has changed: shows it anew, unless something here isn't stored yet. With the time
   * of the change, if it is known, what was stored from here is told apart at once.
   */
  refresh = async (changedAt?: number): Promise<void> => {
    const { model } = this
    if (!model || this.saving || this.isHeld || model.snapshot.version.mtime === changedAt) return
    if (this.state.isDirty) return this.save()
    const { snapshot } = model
    try {
      const disk = await this.read(model.handle)
      // Something may have been typed or stored meanwhile, and `disk` be what stood there before.
      if (model !== this.model || model.snapshot !== snapshot || this.saving || this.isHeld) return
      if (this.readDraft || model.draft !== model.snapshot.content) return await this.save()
      if (disk.content !== model.draft) this.loads += 1
      this.model = { ...model, draft: disk.content, snapshot: disk }
      this.publish()
    } catch (error) {
      // The editor keeps what it has; storing it would tell.
      logger.debug('The file could not be looked at', { handle: model.handle, error })
    }
  }

  /** Ends a conflict in favour of the draft: the text that somebody else wrote is lost. */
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

  /** For the end of a window, when there is no time to wait for answers. */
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

  /** While a text can't go into its file, this window alone would have it: one that hangs would take it along. */
  private keepUnsaved(): void {
    const { model, handle } = this
    const { isDirty, conflict, lastWriteError } = this.state
    if (this.isHeld || handle.kind !== 'path') return
    const { kept, keptAs: id } = this
    if (!model || !isDirty || (!conflict && !lastWriteError)) {
      this.kept = undefined
      // Where that fails, the text becomes a note of its own at the next start.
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

  /** Nothing is stored from here until `release`. */
  hold(): void {
    this.isHeld = true
  }

  /** With the new place, or none where it is the old one. */
  release(handle = this.handle): void {
    this.isHeld = false
    this.handle = handle
    if (this.model) this.model.handle = handle
    this.state = { ...this.state, handle }
    this.publish()
    if (this.state.isDirty) void this.save()
  }

  /** The held text has a place elsewhere: it is not stored once more, also where its file can't be read. */
  async giveWay(): Promise<void> {
    await this.load()
    if (this.state.readError) this.model = undefined
    this.release()
  }

  /** The file is gone, and with it whatever an editor may still say of it. */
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

  /** A view that comes back while the file is still read must not read it again, over what is typed by then. */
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

  /** What is due earlier stays: who never stops typing has the text stored all the same. */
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
    // An editor that writes its text later changes nothing here at each letter.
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

/** Mixed line ends are for editors that keep each as it is. */
export function getFileEditSession(
  handle: FileHandle,
  options: { acceptsMixedLineEnds?: boolean } = {},
): FileEditSession {
  const key = keyOf(handle)
  const session = sessions.get(key) ?? new FileEditSession(handle, options.acceptsMixedLineEnds)
  sessions.set(key, session)
  return session
}

/** Shows a new file from the first moment on, while the disk still makes it. `wished` may be taken; `made` answers its path. */
export function editNewFile(
  wished: string,
  made: Promise<string>,
  options: { acceptsMixedLineEnds?: boolean } = {},
): FileEditSession {
  const session = new FileEditSession(createFilePathHandle(wished), options.acceptsMixedLineEnds)
  session.begin()
  made.then(
    (path) => session.settle(path),
    () => {}, // Who has it made decides what becomes of the text.
  )
  return session
}

export const getFileEditSessions = (): readonly FileEditSession[] => [...sessions.values()]

/** Those of a file, or of all files below a folder, with their places. */
function findSessions(path: string): [string, FileEditSession][] {
  return [...everySession].flatMap((reference) => {
    const session = reference.deref()
    if (!session) everySession.delete(reference)
    const key = session?.key
    return key === path || key?.startsWith(`${path}/`) ? [[key, session!]] : []
  })
}

/** Without a new place, its file is gone. */
function changePlace(session: FileEditSession, key: string, place: string | undefined): void {
  const isListed = sessions.get(key) === session
  if (isListed) sessions.delete(key)
  if (place === undefined) return session.discard()
  if (isListed) sessions.set(place, session)
  session.release(createFilePathHandle(place))
}

/**
 * Moves or removes a file, or a folder with all below it, while nothing of it is being stored. `change` answers the
 * new path, or none when it is gone; what was typed meanwhile goes to the new place.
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

/** Files and folders that another window moves, from the first edited file on and also while no view shows it. */
function followMoves(): void {
  if (isFollowing) return
  isFollowing = true
  ipcApi.on('file.moved', (move) => {
    const from = move.from.replaceAll('\\', '/')
    const to = move.to.replaceAll('\\', '/')
    for (const [key, session] of findSessions(from)) changePlace(session, key, to + key.slice(from.length))
  })
}
