import { Worker } from 'node:worker_threads'

import { toError } from '@shared/utils/errorMessage'
import { type NoteSearchHit, type NoteSearchOptions, noteSearchOptionsSchema } from '@shared/ipc/notes'

import { loggerService } from '../core/logger'
import { scriptFile } from '../core/scripts'
import { PACKAGE_DIRS } from '../files/listing/ignoreRules'
import { executeRipgrep } from '../files/listing/ripgrep'
import { toPlainPattern } from './searchRules'
import type { SearchOrder } from './searchWorker'

const logger = loggerService.withContext('NotesSearch')

const WORKER = scriptFile('notes/searchWorker')
/** A pattern may need for ever. */
const LONGEST_SEARCH_MS = 10_000

/** The rules of the notes tree. */
const NOTES = [
  '--null',
  '--no-ignore',
  '--iglob=*.md',
  '--iglob=*.markdown',
  ...PACKAGE_DIRS.map((name) => `--iglob=!${name}/`),
]

export interface SearchResult {
  hits: NoteSearchHit[]
  isTooSlow: boolean
}
const NOTHING: SearchResult = { hits: [], isTooSlow: false }

/** One after another, each in a thread that can be ended. */
export class NoteSearch {
  private thread: Worker | undefined
  private current = new AbortController()

  /** Ends the search before it. */
  async search(folder: string, keyword: string, given?: Partial<NoteSearchOptions>): Promise<SearchResult> {
    this.stop()
    if (!keyword.trim()) return NOTHING
    const { signal } = this.current
    const options = noteSearchOptionsSchema.parse(given ?? {})
    const began = performance.now()
    try {
      const [notes, counts] = await Promise.all([
        list(folder, signal),
        options.useRegex ? undefined : countAll(folder, keyword, options.caseSensitive, signal),
      ])
      const limit = AbortSignal.timeout(LONGEST_SEARCH_MS)
      const hits = await this.rank({ keyword, options, notes, counts }, AbortSignal.any([signal, limit]))
      if (limit.aborted && !hits) return { hits: [], isTooSlow: !signal.aborted }
      const duration = Math.round(performance.now() - began)
      logger.debug('Notes searched', { duration, notes: notes.length, results: hits?.length })
      return { hits: hits ?? [], isTooSlow: false }
    } catch (error) {
      if (signal.aborted) return NOTHING
      throw error
    }
  }

  stop(): void {
    this.current.abort()
    this.current = new AbortController()
  }

  /** Nothing when it was ended. */
  private rank(order: SearchOrder, signal: AbortSignal): Promise<NoteSearchHit[] | undefined> {
    if (signal.aborted) return Promise.resolve(undefined)
    const thread = (this.thread ??= new Worker(WORKER))
    thread.ref()
    return new Promise((resolve, reject) => {
      const finish = () => {
        signal.removeEventListener('abort', end)
        thread.off('message', take).off('error', fail)
        thread.unref() // It waits for the next search, but keeps nobody.
      }
      const drop = () => {
        finish()
        if (this.thread === thread) this.thread = undefined
      }
      const take = (hits: NoteSearchHit[]) => {
        finish()
        resolve(hits)
      }
      const fail = (error: unknown) => {
        drop()
        reject(toError(error))
      }
      const end = () => {
        drop()
        void thread.terminate()
        resolve(undefined)
      }
      signal.addEventListener('abort', end, { once: true })
      thread.on('message', take).on('error', fail)
      thread.postMessage(order)
    })
  }
}

async function list(folder: string, signal: AbortSignal): Promise<string[]> {
  const output = await ask(folder, ['--files'], signal)
  return output.split('\0').filter(Boolean)
}

/** Bytes that are no UTF-8. */
const OLD_ENCODING =
  '--regexp=(?-u)[\\xC0\\xC1\\xF5-\\xFF]|[\\xC2-\\xF4](?:[^\\x80-\\xBF]|$)|(?:^|[\\x00-\\x7F])[\\x80-\\xBF]'

/** How often each note has the plain words; those in old encodings have to be read to know. */
async function countAll(...order: Parameters<typeof count>): Promise<NonNullable<SearchOrder['counts']>> {
  const [folder, , , signal] = order
  const [counted, others] = await Promise.all([
    count(...order),
    ask(folder, ['--files-with-matches', OLD_ENCODING], signal),
  ])
  const old = new Set(others.split('\0').filter(Boolean))
  return [...counted.filter(([note]) => !old.has(note)), ...Array.from(old, (note): [string] => [note])]
}

async function count(folder: string, keyword: string, isExact: boolean, signal: AbortSignal) {
  const letters = isExact ? '--case-sensitive' : '--ignore-case'
  const pattern = toPlainPattern(keyword, isExact)
  const wish = ['--count-matches', '--with-filename', letters, `--regexp=${pattern}`]
  const output = await ask(folder, wish, signal)
  return Array.from(output.matchAll(/([^\0]+)\0(\d+)\r?\n/g), ([, note, found]): [string, number] => [
    note!,
    Number(found),
  ])
}

async function ask(folder: string, wish: string[], signal: AbortSignal): Promise<string> {
  const { exitCode, output, errors } = await executeRipgrep([...wish, ...NOTES, '--', folder], signal)
  // A folder that can't be read costs only itself.
  if (exitCode >= 2 && !output) throw new Error(`The notes could not be searched: ${errors}`)
  return output
}
