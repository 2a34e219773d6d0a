import fs from 'node:fs/promises'
import path from 'node:path'

import { KeyedMutex } from '@shared/utils/keyedMutex'
import { type UnsavedText, unsavedTextSchema } from '@shared/ipc/notes'

import { application } from '../core/application'
import { atomicWriteFile } from '../core/atomicFiles/atomicWrite'
import { isNodeError } from '../core/fs'
import { loggerService } from '../core/logger'
import { storeLast } from './noteFiles'

const logger = loggerService.withContext('UnsavedTexts')

/**
 * What has no place in its file for now, as another program has written there or the disk refuses it. Until the person
 * has chosen, it outlasts its window and the program.
 */
export class UnsavedTexts {
  private readonly locks = new KeyedMutex()
  /** The window that still has the text; those of an earlier run have none. */
  private readonly owners = new Map<string, string>()

  keep(windowId: string, id: string, { data, ...about }: UnsavedText): Promise<void> {
    this.owners.set(id, windowId)
    const head = Buffer.from(`${JSON.stringify(about)}\n`)
    return this.locks.runExclusive(id, async () => {
      await atomicWriteFile(placeOf(id), Buffer.concat([head, data]), { mode: 0o600 })
    })
  }

  /** After `store`, if it succeeds. */
  forget<Result>(id: string, store: () => Promise<Result>): Promise<Result> {
    return this.locks.runExclusive(id, async () => {
      const result = await store()
      await fs.rm(placeOf(id), { force: true })
      this.owners.delete(id)
      return result
    })
  }

  /** For a page that begins: stores the texts whose windows are gone, and answers where those are that became notes. */
  async recover(windowId: string, isOpen: (windowId: string) => boolean): Promise<string[]> {
    const notes: string[] = []
    for (const id of await fs.readdir(application.getPath('feature.notes.unsaved'))) {
      const owner = this.owners.get(id)
      if (!isId(id) || (owner && owner !== windowId && isOpen(owner))) continue
      try {
        const note = await this.forget(id, () => store(id))
        if (note) notes.push(note)
      } catch (error) {
        logger.error('An unsaved text could not be stored; it waits for the next start', { id, error })
      }
    }
    return notes
  }
}

async function store(id: string): Promise<string | undefined> {
  const bytes = await fs.readFile(placeOf(id)).catch((error: unknown) => {
    if (isNodeError(error, 'ENOENT')) return undefined // Its window has stored it meanwhile.
    throw error
  })
  if (!bytes) return undefined
  const end = bytes.indexOf('\n')
  const about = JSON.parse(bytes.toString('utf8', 0, end)) as object
  const text = unsavedTextSchema.parse({ ...about, data: bytes.subarray(end + 1) })
  const disk = await fs.readFile(text.path).catch(() => undefined)
  if (disk?.equals(text.data)) return undefined
  const place = await storeLast(text)
  return place === text.path ? undefined : place
}

const isId = (name: string) => /^[0-9a-f-]{36}$/.test(name)
const placeOf = (id: string) => path.join(application.getPath('feature.notes.unsaved'), id)
