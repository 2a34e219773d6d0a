import Database from 'better-sqlite3'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import path from 'node:path'

export interface DatabaseCopy extends Disposable {
  db: Database.Database
  /** Closes the copy and removes it. */
  close(): void
}

/** Opens a copy of a database of the previous generation: its own files must stay as they are. */
export function openCopy(file: string, copies: string): DatabaseCopy {
  mkdirSync(copies, { recursive: true, mode: 0o700 })
  const folder = mkdtempSync(path.join(copies, 'database-'))
  const remove = () => rmSync(folder, { recursive: true, force: true })
  try {
    const copy = path.join(folder, 'copy.sqlite')
    for (const ending of ['', '-wal', '-journal']) {
      if (existsSync(file + ending)) copyFileSync(file + ending, copy + ending)
    }
    const db = new Database(copy, { fileMustExist: true })
    const close = () => {
      db.close()
      remove()
    }
    return { db, close, [Symbol.dispose]: close }
  } catch (error) {
    remove()
    throw error
  }
}
