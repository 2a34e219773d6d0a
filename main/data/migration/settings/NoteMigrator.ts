import { isRecord } from '@shared/utils/isRecord'
import { count } from 'drizzle-orm'
import path from 'node:path'

import { application } from '../../../core/application'
import { noteTable } from '../../db/schema'
import { readPreference } from '../../db/preferences'
import { NoteService } from '../../note/NoteService'
import { readList, readText } from '../legacyValues'
import type { MigrationContext, Migrator } from '../types'

interface Mark {
  isStarred?: true
  isExpanded?: true
}

/** Notes are files and stay where they are; this is which of them had a star, and which folders stood open. */
export class NoteMigrator implements Migrator {
  readonly id = 'note'
  private marks = new Map<string, Mark>()
  private rootPath = ''

  prepare({ old, database }: MigrationContext): number {
    const chosen = readPreference(database.getDb(), 'feature.notes.path')
    const folder = (typeof chosen === 'string' && chosen) || application.getPath('feature.notes.data')
    this.rootPath = pathForPages(folder)
    const marks = old.find('noteMarks')
    for (const [name, places] of Object.entries(isRecord(marks) ? marks : {})) {
      const mark: Mark | undefined = /star/i.test(name)
        ? { isStarred: true }
        : /open|expand/i.test(name)
          ? { isExpanded: true }
          : undefined
      if (!mark) continue
      for (const place of readList(places).flatMap((each) => readText(each) ?? [])) {
        const file = pathForPages(this.rootPath, place)
        this.marks.set(file, { ...this.marks.get(file), ...mark })
      }
    }
    return this.marks.size
  }

  execute({ database }: MigrationContext): void {
    const service = new NoteService(database)
    for (const [file, mark] of this.marks) service.update({ rootPath: this.rootPath, path: file, ...mark })
  }

  validate({ database }: MigrationContext): number {
    return database.getDb().select({ count: count() }).from(noteTable).get()!.count
  }
}

/** Pages ask for notes and their folder by slashes on every system, and without one at the end. */
const pathForPages = (...parts: string[]): string => path.resolve(...parts).replaceAll('\\', '/')
