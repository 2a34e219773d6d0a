import { describe, expect, it } from 'vitest'

import { classifySqliteError, defaultHandlersFor, withSqliteErrors } from './constraints'
import { mcpServerTable, providerLogoFileRefTable, userProviderTable } from './schema'
import { testDatabase } from './testDatabase'

describe('a broken constraint', () => {
  const provider = { providerId: 'p', name: 'P', orderKey: 'a0' }

  it.each([
    {
      kind: 'unique',
      write: (db: ReturnType<typeof testDatabase>) =>
        db.insert(userProviderTable).values([provider, provider]).run(),
      error: { code: 'CONFLICT', message: "Thing 'x' already exists" },
    },
    {
      kind: 'foreign key',
      write: (db: ReturnType<typeof testDatabase>) =>
        db.insert(providerLogoFileRefTable).values({ fileEntryId: 'f', sourceId: 'p', role: 'logo' }).run(),
      error: { code: 'NOT_FOUND', message: "Thing 'x' not found" },
    },
    {
      kind: 'check',
      write: (db: ReturnType<typeof testDatabase>) =>
        db.$client.exec(
          "INSERT INTO mcp_server (id, name, type, created_at, updated_at) VALUES ('1', 'a', 'odd', 0, 0)",
        ),
      error: {
        code: 'VALIDATION_ERROR',
        details: { fieldErrors: { _root: ["Thing 'x' failed CHECK constraint 'mcp_server_type_check'"] } },
      },
    },
    {
      kind: 'not null',
      write: (db: ReturnType<typeof testDatabase>) =>
        db
          .insert(mcpServerTable)
          .values({ name: null as unknown as string })
          .run(),
      error: {
        code: 'VALIDATION_ERROR',
        message: "Thing 'x' missing required field: name",
        details: { fieldErrors: { name: ['is required'] } },
      },
    },
  ])('of kind $kind becomes an error that a window can show', ({ write, error }) => {
    const db = testDatabase()
    expect(() => withSqliteErrors(() => write(db), defaultHandlersFor('Thing', 'x'))).toThrow(
      expect.objectContaining(error),
    )
  })

  it('without a handler of its kind, and any other failure, stays as it is', () => {
    const db = testDatabase()
    const insert = () => db.insert(userProviderTable).values([provider, provider]).run()
    expect(() => withSqliteErrors(insert, { foreignKey: () => new Error('other') })).toThrow(
      expect.objectContaining({ code: 'SQLITE_CONSTRAINT_PRIMARYKEY' }),
    )
    const failure = new Error('disk I/O error')
    expect(() => withSqliteErrors(() => raise(failure), defaultHandlersFor('Thing', 'x'))).toThrow(failure)
  })
})

it('is found among the causes, by its code or else by its words', () => {
  const driver = Object.assign(new Error('UNIQUE constraint failed: tag.name'), {
    code: 'SQLITE_CONSTRAINT_UNIQUE',
  })
  const wrapped = new Error('outer', { cause: new Error('inner', { cause: driver }) })
  expect(classifySqliteError(wrapped)).toEqual({ kind: 'unique', columns: ['name'] })
  expect(classifySqliteError(new Error('NOT NULL constraint failed: tag.name, tag.color'))).toEqual({
    kind: 'not_null',
    columns: ['name', 'color'],
  })
  const circular = new Error('round')
  circular.cause = circular
  expect(classifySqliteError(circular)).toBeUndefined()
})

function raise(error: Error): never {
  throw error
}
