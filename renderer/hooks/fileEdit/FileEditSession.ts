import type { FileHandle } from '@shared/data/file'

import { loggerService } from '@renderer/services/LoggerService'

import { readFile } from './fileText'
import { type FileEditModel, saveDraft } from './saveDraft'

const logger = loggerService.withContext('useFileEditSession')

const SAVE_AFTER_MS = 800
/** After a failure, or when the bytes were stored but something was typed meanwhile. */
const RETRY_MS = 5000

export interface FileEditState {
  /** Undefined until the file is read. */
  draft: string | undefined
  /** Why the file can't be read or edited. */
  readError: unknown
  isDirty: boolean
  isSaving: boolean
  conflict: boolean
  lastWriteError: unknown
}

const UNREAD: FileEditState = {
  draft: undefined,
  readError: undefined,
  isDirty: false,
  isSaving: false,
  conflict: false,
  lastWriteError: null,
}

/** The text of one file while views of this window edit it. Two views of a file share it, and so never disagree. */
export class FileEditSession {
  private model: FileEditModel | undefined
  private state = UNREAD
  private views = 0
  private timer: number | undefined
  private saving: Promise<void> | undefined
  private readonly listeners = new Set<() => void>()

  constructor(
    private readonly handle: FileHandle,
    private readonly onUnused: () => void,
  ) {}

  getState = (): FileEditState => this.state

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  /** Called by each view that shows; the last one that leaves has the draft stored at once. */
  open(): () => void {
    this.views += 1
    if (this.views === 1 && !this.state.isDirty) void this.load()
    return () => {
      this.views -= 1
      if (this.views > 0) return
      void this.save().then(() => {
        if (this.views === 0 && !this.state.isDirty) this.onUnused()
      })
    }
  }

  setDraft = (text: string): void => {
    if (!this.model) return
    this.model.draft = text.replace(/\r\n?/g, '\n')
    this.publish()
    this.saveAfter(SAVE_AFTER_MS)
  }

  /** Resolves when nothing more can be stored now; the state tells what came of it. */
  save = async (): Promise<void> => {
    clearTimeout(this.timer)
    const { model } = this
    if (!model) return
    this.saving ??= saveDraft(model, this.publish).finally(() => {
      this.saving = undefined
      this.publish()
      if (this.state.isDirty && !this.state.conflict) this.saveAfter(RETRY_MS)
    })
    this.publish()
    await this.saving
  }

  /** Takes what the disk has, and lets the draft go. */
  reload = (): Promise<void> => this.load()

  /** Ends a conflict in favour of the draft: the text that somebody else wrote is lost. */
  overwrite = async (): Promise<void> => {
    const { model } = this
    if (!model) return
    try {
      model.snapshot = await readFile(this.handle)
      model.conflict = false
      await this.save()
    } catch (error) {
      model.lastWriteError = error
      this.publish()
    }
  }

  private async load(): Promise<void> {
    try {
      const snapshot = await readFile(this.handle)
      const draft = snapshot.content
      this.model = { handle: this.handle, draft, snapshot, conflict: false, lastWriteError: null }
      this.publish()
    } catch (error) {
      logger.warn('The file could not be opened for editing', { handle: this.handle, error })
      this.state = { ...UNREAD, readError: error }
      this.tell()
    }
  }

  private saveAfter(milliseconds: number): void {
    clearTimeout(this.timer)
    this.timer = window.setTimeout(() => void this.save(), milliseconds)
  }

  private readonly publish = (): void => {
    if (!this.model) return
    const { draft, snapshot, conflict, lastWriteError } = this.model
    const isDirty = draft !== snapshot.content
    const isSaving = this.saving !== undefined
    this.state = { draft, readError: undefined, isDirty, isSaving, conflict, lastWriteError }
    this.tell()
  }

  private tell(): void {
    for (const listener of this.listeners) listener()
  }
}

const sessions = new Map<string, FileEditSession>()

export function getFileEditSession(handle: FileHandle): FileEditSession {
  const key = handle.kind === 'path' ? handle.path : `entry:${handle.entryId}`
  const session = sessions.get(key) ?? new FileEditSession(handle, () => sessions.delete(key))
  sessions.set(key, session)
  return session
}
