import type { NoteSearchOptions, UnsavedText } from '@shared/ipc/notes'

import { application } from '../core/application'
import { BaseService, DependsOn, Injectable } from '../core/lifecycle'
import { refusePrivateFiles } from '../files/pageAccess'
import { createNote, type ImportedFile, importNotes, type LastDraft, storeLast } from './noteFiles'
import { NoteSearch, type SearchResult } from './searchNotes'
import { UnsavedTexts } from './unsavedTexts'

@Injectable('NotesService')
@DependsOn(['WindowManager'])
export class NotesService extends BaseService {
  /** By the window that has asked. */
  private readonly searches = new Map<string, NoteSearch>()
  private readonly storing = new Set<Promise<unknown>>()
  private readonly unsaved = new UnsavedTexts()
  private readonly windowManager = application.get('WindowManager')

  protected override onInit(): void {
    this.registerDisposable(
      this.windowManager.onWindowDestroyed(({ id }) => {
        this.searches.get(id)?.stop()
        this.searches.delete(id)
      }),
    )
  }

  /** The disk may be a slow one. */
  protected override async onStop(): Promise<void> {
    await Promise.allSettled(this.storing)
  }

  search(
    windowId: string,
    folder: string,
    keyword: string,
    options?: Partial<NoteSearchOptions>,
  ): Promise<SearchResult> {
    const search = this.searches.get(windowId) ?? new NoteSearch()
    this.searches.set(windowId, search)
    return search.search(folder, keyword, options)
  }

  create = (folder: string, name: string, text: string) =>
    this.untilStored([folder], () => createNote(folder, name, text))
  import = (folder: string, files: readonly ImportedFile[]) =>
    this.untilStored([folder, ...files.map(({ path }) => path)], () => importNotes(folder, files))
  storeLast = ({ keptAs, ...draft }: LastDraft & { keptAs?: string }) =>
    this.untilStored([draft.path], () =>
      keptAs ? this.unsaved.forget(keptAs, () => storeLast(draft)) : storeLast(draft),
    )

  keepUnsaved = (windowId: string, id: string, text: UnsavedText | undefined): Promise<void> =>
    this.untilStored(text ? [text.path] : [], () =>
      text ? this.unsaved.keep(windowId, id, text) : this.unsaved.forget(id, async () => {}),
    )
  recoverUnsaved = (windowId: string): Promise<string[]> =>
    this.untilStored([], () =>
      this.unsaved.recover(windowId, (id) => this.windowManager.getWindow(id) !== undefined),
    )

  /** The program doesn't end before, from the first look at the files on. */
  private untilStored<Result>(files: readonly string[], store: () => Promise<Result>): Promise<Result> {
    const work = refusePrivateFiles(...files).then(store)
    const forget = () => void this.storing.delete(work)
    this.storing.add(work)
    work.then(forget, forget)
    return work
  }
}
