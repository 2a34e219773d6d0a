import { toSnakeCase } from '@shared/utils/toSnakeCase'
import Database from 'better-sqlite3'
import { is, SQL, sql } from 'drizzle-orm'
import { getTableConfig, SQLiteTable, type SQLiteColumn } from 'drizzle-orm/sqlite-core'
import { cpSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'

import { openDatabase, type Db } from './connection'
import { applyMigrations } from './migrations'
import * as schema from './schema'
import { MIGRATIONS, testDatabase, testFolder } from './testDatabase'

const tables = Object.values(schema).filter((value) => is(value, SQLiteTable))

describe('the migrated database and the schema in the code agree', () => {
  it('on the list of tables', () => {
    const names = testDatabase()
      .$client.prepare(
        "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE '%\\_fts%' ESCAPE '\\' AND name NOT LIKE '\\_\\_%' ESCAPE '\\'",
      )
      .pluck()
      .all()
    expect(byName(names as string[])).toEqual(byName(tables.map((table) => getTableConfig(table).name)))
  })

  it.each(tables.map((table) => [getTableConfig(table).name, table] as const))('on %s', (name, table) => {
    const db = testDatabase()
    expect(inDatabase(db, name)).toEqual(inCode(db, table))
  })
})

describe('opening a database', () => {
  it('writes ahead, enforces references and lets nobody else read', () => {
    const file = join(testFolder(), 'private.sqlite')
    const db = testDatabase(file)
    const pragmas = ['journal_mode', 'synchronous', 'foreign_keys'].map((name) =>
      db.$client.pragma(name, { simple: true }),
    )
    expect(pragmas).toEqual(['wal', 1, 1])
    for (const suffix of ['', '-wal', '-shm']) expect(statSync(file + suffix).mode & 0o077).toBe(0)
  })

  it('migrates once, leaves enforcement as it was and restores a missing trigger', () => {
    const db = testDatabase()
    const journal = () => db.all(sql`SELECT * FROM __drizzle_migrations`)
    const before = journal()
    db.$client.pragma('foreign_keys = OFF')
    db.run(sql`DROP TRIGGER message_fts_insert`)
    applyMigrations(db, MIGRATIONS)
    expect(journal()).toEqual(before)
    expect(db.$client.pragma('foreign_keys', { simple: true })).toBe(0)
    expect(db.all(sql`SELECT 1 FROM sqlite_master WHERE name = 'message_fts_insert'`)).toHaveLength(1)
  })

  it('refuses the data of a newer version and leaves it alone', () => {
    const file = join(testFolder(), 'newer.sqlite')
    const db = testDatabase(file)
    db.run(sql`INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('later', 9999999999999)`)
    db.run(sql`DROP TRIGGER message_fts_insert`)
    expect(() => applyMigrations(db, MIGRATIONS)).toThrow('newer version')
    expect(db.all(sql`SELECT 1 FROM sqlite_master WHERE name = 'message_fts_insert'`)).toHaveLength(0)
  })

  it('applies a migration wholly or not at all', () => {
    const folder = join(testFolder(), 'migrations')
    cpSync(MIGRATIONS, folder, { recursive: true })
    const journalFile = join(folder, 'meta', '_journal.json')
    const journal = JSON.parse(readFileSync(journalFile, 'utf8'))
    journal.entries.push({ idx: 7, tag: '0007_broken', when: 9999999999999 })
    writeFileSync(journalFile, JSON.stringify(journal))
    const broken = join(folder, '0007_broken.sql')
    writeFileSync(broken, 'CREATE TABLE half (id TEXT); INSERT INTO nowhere VALUES (1);')

    const db = openDatabase(join(testFolder(), 'broken.sqlite'))
    expect(() => applyMigrations(db, folder)).toThrow('no such table: nowhere')
    expect(db.$client.pragma('foreign_keys', { simple: true })).toBe(1)
    writeFileSync(broken, 'CREATE TABLE half (id TEXT);')
    applyMigrations(db, folder)
    expect(db.all(sql`SELECT * FROM half`)).toEqual([])
    db.$client.close()
  })
})

// ---- both sides in one form ---------------------------------------------------------------------------

function inDatabase(db: Db, table: string) {
  const client: Database.Database = db.$client
  const columns = client.prepare('SELECT * FROM pragma_table_info(?)').all(table) as {
    name: string
    type: string
    notnull: number
    dflt_value: string | null
    pk: number
  }[]
  const references = client.prepare('SELECT * FROM pragma_foreign_key_list(?)').all(table) as {
    from: string
    table: string
    to: string
    on_delete: string
  }[]
  const statements = client
    .prepare("SELECT sql FROM sqlite_master WHERE tbl_name = ? AND type = 'index' AND sql IS NOT NULL")
    .pluck()
    .all(table) as string[]
  const definition = client
    .prepare('SELECT sql FROM sqlite_master WHERE name = ?')
    .pluck()
    .get(table) as string
  return {
    columns: byName(columns.map((c) => `${c.name} ${c.type}${c.notnull ? ' NOT NULL' : ''} ${c.dflt_value}`)),
    key: columns
      .filter((c) => c.pk)
      .toSorted((a, b) => a.pk - b.pk)
      .map((c) => c.name),
    references: byName(references.map((r) => `${r.from} ${r.table}.${r.to} ${r.on_delete}`)),
    indexes: byName(statements.map((statement) => statement.replaceAll('"', ''))),
    checks: byName(
      [...definition.matchAll(/CONSTRAINT (\w+) CHECK \((.*)\),?$/gm)].map((m) => `${m[1]} ${m[2]}`),
    ),
  }
}

function inCode(db: Db, table: SQLiteTable) {
  const config = getTableConfig(table)
  const text = (part: SQL) =>
    db
      .select({ part })
      .from(sql`x`)
      .toSQL()
      .sql.slice('select '.length, -' from x'.length)
  const name = (column: unknown) =>
    is(column, SQL) ? text(column) : toSnakeCase((column as SQLiteColumn).name)
  const compound = config.primaryKeys.flatMap((key) => key.columns.map(name))
  return {
    columns: byName(
      config.columns.map((column) => {
        const value = column.default === undefined ? null : column.mapToDriverValue(column.default)
        const literal = typeof value === 'string' ? `'${value}'` : String(value)
        return `${name(column)} ${column.getSQLType().toUpperCase()}${column.notNull ? ' NOT NULL' : ''} ${literal}`
      }),
    ),
    key: compound.length ? compound : config.columns.filter((column) => column.primary).map(name),
    references: byName(
      config.foreignKeys.map((key) => {
        const { columns, foreignTable, foreignColumns } = key.reference()
        const target = `${getTableConfig(foreignTable).name}.${name(foreignColumns[0])}`
        return `${name(columns[0])} ${target} ${(key.onDelete ?? 'no action').toUpperCase()}`
      }),
    ),
    indexes: byName(
      config.indexes.map(({ config: index }) => {
        const kind = index.unique ? 'UNIQUE INDEX' : 'INDEX'
        const where = index.where ? ` WHERE ${text(index.where)}` : ''
        return `CREATE ${kind} ${index.name} ON ${config.name} (${index.columns.map(name).join(', ')})${where}`
      }),
    ),
    checks: byName(config.checks.map((check) => `${check.name} ${text(check.value)}`)),
  }
}

const byName = (lines: string[]) => lines.toSorted()
