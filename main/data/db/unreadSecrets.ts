import type Database from 'better-sqlite3'

import { sealedColumns } from './columns'
import { isSealed, sealSecret, unreadableParts } from './secrets'

/**
 * A secret whose key can't be had reads as empty, and whoever changes the record then writes that emptiness
 * back. So the database keeps the sealed text beside the new one, and it opens again when the key is back.
 */
export function keepUnreadSecrets(client: Database.Database): void {
  client.function('keep_unread_secrets', (column, place, stored, written) =>
    keepUnread(
      sealedColumns.get(column as string),
      place as string,
      stored as string,
      written as string | null,
    ),
  )
  for (const place of sealedColumns.keys()) {
    const [table, column] = place.split('.')
    // Each preference has a seal of its own.
    const ownPlace = table === 'preference' ? `'preference.' || NEW.key` : `'${place}'`
    client.exec(`
      CREATE TEMP TRIGGER IF NOT EXISTS keep_unread_${table}_${column} AFTER UPDATE OF ${column} ON ${table}
      WHEN instr(OLD.${column}, 'sealed:') BEGIN
        UPDATE ${table} SET ${column} = keep_unread_secrets('${place}', ${ownPlace}, OLD.${column}, NEW.${column})
        WHERE rowid = NEW.rowid;
      END`)
  }
}

/** `members`: those that are sealed, when the column as a whole is not. */
function keepUnread(
  members: readonly string[] | undefined,
  place: string,
  stored: string,
  written: string | null,
): string | null {
  if (!members) {
    const unread = unreadableParts(stored)
    // Some columns seal only what needs it, but nothing readable can stand beside the sealed text.
    return append(unread && written && !isSealed(written) ? sealSecret(written, place) : written, unread)
  }
  const before = JSON.parse(stored) as Record<string, unknown>
  const unread = members.flatMap((member) => {
    const parts = unreadableParts(before[member])
    return parts ? [[member, parts] as const] : []
  })
  if (!unread.length) return written
  const record = JSON.parse(written ?? '{}') as Record<string, string | undefined>
  for (const [member, parts] of unread) record[member] = append(record[member] ?? null, parts)!
  return JSON.stringify(record)
}

function append(written: string | null, unread: string): string | null {
  if (!unread) return written
  return written && isSealed(written) ? `${written} ${unread}` : unread
}
