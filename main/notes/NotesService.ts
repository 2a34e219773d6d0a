import { setTimeout as delay } from 'node:timers/promises'

import { app } from '@runtime'

import type { NoteSearchOptions } from '@shared/ipc/notes'

import { application } from '../core/application'
import { BaseService, DependsOn, Injectable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { refusePrivateFiles } from '../files/pageAccess'
import { createNote, type ImportedFile, importNotes, type LastDraft, storeLast } from './noteFiles'
import { NoteSearch, type SearchResult } from './searchNotes'

const logger = loggerService.withContext('NotesService')

/** So long may a page take to store what was just typed, when the program ends. */
const LAST_WORDS_MS = 1500

/** A window in which notes are written. */
interface Writer {
  search: NoteSearch
  stored: PromiseWithResolvers<void>
}

@Injectable('NotesService')
@DependsOn(['WindowManager', 'IpcApiService'])
export class NotesService extends BaseService {
  private readonly writers = new Map<string, Writer>()
  private readonly storing = new Set<Promise<unknown>>()

  protected override onInit(): void {
    this.registerDisposable(
      application.get('WindowManager').onWindowDestroyed(({ id }) => {
        const writer = this.writers.get(id)
        this.writers.delete(id)
        writer?.search.stop()
        void app.whenHeard().then(writer?.stored.resolve)
      }),
    )
  }

  /** A signal ends the program without closing its windows first: whoever writes has the last word all the same. */
  protected override async onStop(): Promise<void> {
    const ipc = application.get('IpcApiService')
    const answers = Array.from(this.writers, ([windowId, { search, stored }]) => {
      search.stop()
      ipc.send(windowId, 'notes.store_now', null)
      return stored.promise
    })
    const isLate = await Promise.race([
      Promise.all(answers).then(() => false),
      delay(LAST_WORDS_MS, true, { ref: false }),
    ])
    if (isLate) logger.warn('A window did not say whether its notes are stored')
    await Promise.allSettled(this.storing)
  }

  follow(windowId: string): void {
    this.getWriter(windowId)
  }

  /** The answer to "notes.store_now". */
  noteStored(windowId: string): void {
    this.writers.get(windowId)?.stored.resolve()
  }

  search(windowId: string, folder: string, keyword: string, options?: Partial<NoteSearchOptions>) {
    return this.getWriter(windowId).search.search(folder, keyword, options) satisfies Promise<SearchResult>
  }

  create = (folder: string, name: string, text: string) =>
    this.untilStored([folder], () => createNote(folder, name, text))
  import = (folder: string, files: readonly ImportedFile[]) =>
    this.untilStored([folder, ...files.map(({ path }) => path)], () => importNotes(folder, files))
  storeLast = (draft: LastDraft) => this.untilStored([draft.path], () => storeLast(draft))

  private getWriter(windowId: string): Writer {
    const writer = this.writers.get(windowId) ?? {
      search: new NoteSearch(),
      stored: Promise.withResolvers<void>(),
    }
    this.writers.set(windowId, writer)
    return writer
  }

  /** The program doesn't end before, from the first look at the files on. */
  private untilStored<Result>(files: readonly string[], store: () => Promise<Result>): Promise<Result> {
    const work = refusePrivateFiles(...files).then(store)
    const forget = () => void this.storing.delete(work)
    this.storing.add(work)
    work.then(forget, forget)
    return work
  }
}
