import { sql } from 'drizzle-orm'
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'

import { idList, isOneOf } from './dataSource'
import type { DbOrTx } from './DbService'

interface LinkColumns {
  owner: SQLiteColumn
  linked: SQLiteColumn
  createdAt: SQLiteColumn
}

export interface LinkQuery {
  all(parameters: { ids: string }): unknown[]
}

/** For `prepareOnce`: what several owners are linked to, in the order in which the links were given. */
export const selectLinks = (db: DbOrTx, { owner, linked, createdAt }: LinkColumns): LinkQuery =>
  db
    .select({ owner, linked })
    .from(owner.table)
    .where(isOneOf(owner, sql.placeholder('ids')))
    .orderBy(createdAt, linked)
    .prepare()

/** By owner; every one has its list. */
export function readLinks(query: LinkQuery, ownerIds: readonly string[]): Map<string, string[]> {
  const lists = new Map(ownerIds.map((id): [string, string[]] => [id, []]))
  const links = query.all({ ids: idList(ownerIds) }) as { owner: string; linked: string }[]
  for (const { owner, linked } of links) lists.get(owner)!.push(linked)
  return lists
}
