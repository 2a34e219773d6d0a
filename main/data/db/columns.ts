import type { EntityType } from '@shared/data/entity'
import { toSnakeCase } from '@shared/utils/toSnakeCase'
import { customType, index, integer, text, type SQLiteColumn } from 'drizzle-orm/sqlite-core'
import { v4, v7 } from 'uuid'

import { openSecret, sealSecret } from './secrets'

/**
 * The column definitions that all tables share. A column takes its SQL name from its field
 * (`providerId` → provider_id). Ids and times are filled here and not by the database, so raw SQL
 * must bring its own.
 */

export const uuidPrimaryKey = () =>
  text()
    .primaryKey()
    .$defaultFn(() => v4())

/** An id that sorts by time of creation. */
export const uuidPrimaryKeyOrdered = () =>
  text()
    .primaryKey()
    .$defaultFn(() => v7())

export const createTimestamp = () => Date.now()

export const createUpdateTimestamps = {
  createdAt: integer().notNull().$defaultFn(createTimestamp),
  updatedAt: integer().notNull().$defaultFn(createTimestamp).$onUpdateFn(createTimestamp),
}

/** Ordinary reads leave out the rows whose `deletedAt` is set. */
export const createUpdateDeleteTimestamps = {
  ...createUpdateTimestamps,
  deletedAt: integer(),
}

export const bool = () => integer({ mode: 'boolean' })

/** Writing `null` stores SQL NULL and not the JSON text "null". */
export const json = <T>() => text({ mode: 'json' }).$type<T>()

export const entityType = () => text().$type<EntityType>().notNull()

/** The place of a row in a list that its owner can rearrange (see orderKeys.ts). */
export const orderKeyColumns = { orderKey: text('order_key').notNull() }

type Columns<Field extends string> = Record<Field, SQLiteColumn>

export const orderKeyIndex = (table: string) => (columns: Columns<'orderKey'>) =>
  index(`${table}_order_key_idx`).on(columns.orderKey)

export const scopedOrderKeyIndex =
  <Scope extends string>(table: string, scope: Scope) =>
  (columns: Columns<Scope | 'orderKey'>) =>
    index(`${table}_${toSnakeCase(scope)}_order_key_idx`).on(columns[scope], columns.orderKey)

/** By "table.column"; the members when only these are sealed. */
export const sealedColumns = new Map<string, readonly string[] | undefined>([['preference.value', undefined]])

/**
 * Columns for keys, tokens and passwords: sealed on the way in, opened on the way out. `place` is
 * "table.column"; a sealed value opens nowhere else. A value whose key is lost reads as `lost`. `isSecret` is for
 * columns that rarely hold one.
 */
export const sealedJson = <T>(place: string, lost: T, isSecret = (_text: string) => true) => {
  sealedColumns.set(place, undefined)
  return customType<{ data: T; driverData: string }>({
    dataType: () => 'text',
    toDriver: (value) => {
      const text = JSON.stringify(value)
      return isSecret(text) ? sealSecret(text, place) : text
    },
    fromDriver: (stored) => {
      const opened = openSecret(stored, place)
      return opened === undefined ? lost : (JSON.parse(opened) as T)
    },
  })()
}

/** A JSON record of which only some members are secret; the others stay readable for SQL. */
export const jsonWithSealed = <T extends object>(
  place: string,
  secretMembers: readonly (keyof T & string)[],
) => {
  sealedColumns.set(place, secretMembers)
  return customType<{ data: T; driverData: string }>({
    dataType: () => 'text',
    toDriver: (value) => {
      const stored = { ...value } as Record<string, unknown>
      for (const member of secretMembers) {
        if (stored[member] == null) continue
        stored[member] = sealSecret(JSON.stringify(stored[member]), `${place}.${member}`)
      }
      return JSON.stringify(stored)
    },
    fromDriver: (text) => {
      const stored = JSON.parse(text) as Record<string, unknown>
      for (const member of secretMembers) {
        const sealed = stored[member]
        if (typeof sealed !== 'string') continue
        const opened = openSecret(sealed, `${place}.${member}`)
        if (opened === undefined) delete stored[member]
        else stored[member] = JSON.parse(opened)
      }
      return stored as T
    },
  })()
}
