import type { MoveNote, Note, RemoveNote, UpdateNote } from '@shared/data/note'
import { and, eq, gte, lt, or, type SQL } from 'drizzle-orm'

import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, type DataSource } from '../db/dataSource'
import { timesOf } from '../db/rows'
import { noteTable } from '../db/schema'
import { registerDataService } from '../registry'

/**
 * What the tree of notes remembers of its files and folders. The files themselves are the truth: nothing here
 * fails because a note is unknown.
 */
export class NoteService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  list(rootPath: string): Note[] {
    return this.database
      .getDb()
      .select()
      .from(noteTable)
      .where(eq(noteTable.rootPath, rootPath))
      .orderBy(noteTable.path)
      .all()
      .map(rowToNote)
  }

  update({ rootPath, path, ...marks }: UpdateNote): Note {
    const row = this.database
      .getDb()
      .insert(noteTable)
      .values({ rootPath, path, ...marks })
      .onConflictDoUpdate({
        target: [noteTable.rootPath, noteTable.path],
        set: { ...marks, updatedAt: Date.now() },
      })
      .returning()
      .get()
    announce()
    return rowToNote(row)
  }

  remove({ rootPath, path, recursive }: RemoveNote): void {
    this.database
      .getDb()
      .delete(noteTable)
      .where(isAt(rootPath, path, recursive))
      .run()
    announce()
  }

  /** What was remembered of a file at the new place is forgotten: the moved one has taken it. */
  move({ rootPath, fromPath, toPath, recursive }: MoveNote): void {
    this.database.withWriteTx((tx) => {
      const moved = tx
        .delete(noteTable)
        .where(isAt(rootPath, fromPath, recursive))
        .returning()
        .all()
        .map((row) => ({ ...row, path: toPath + row.path.slice(fromPath.length) }))
      for (const row of moved) {
        tx.insert(noteTable)
          .values(row)
          .onConflictDoUpdate({ target: [noteTable.rootPath, noteTable.path], set: row })
          .run()
      }
    })
    announce()
  }
}

export const noteService = new NoteService()
registerDataService('NoteService', noteService)

function isAt(rootPath: string, path: string, recursive: boolean): SQL | undefined {
  // "0" follows "/", so these are all paths that begin with "path/".
  const isBelow = and(gte(noteTable.path, `${path}/`), lt(noteTable.path, `${path}0`))
  return and(eq(noteTable.rootPath, rootPath), or(eq(noteTable.path, path), recursive ? isBelow : undefined))
}

function rowToNote(row: typeof noteTable.$inferSelect): Note {
  const { rootPath, path, isStarred, isExpanded } = row
  return { rootPath, path, isStarred, isExpanded, ...timesOf(row) }
}

const announce = () => notifyDataApiDataChange([{ endpoint: '/notes' }])
