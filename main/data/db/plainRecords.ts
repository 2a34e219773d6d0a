import { Column, is } from 'drizzle-orm'
import { PreparedQuery } from 'drizzle-orm/better-sqlite3/session'

type Decode = (value: unknown) => unknown
interface Field {
  path: string[]
  field: unknown
}

/**
 * The query builder makes each record in a way that fits joins as well, and uses up eight times its size in memory:
 * for a list of 2,000 it takes longer than the database. So a prepared query for plain records gets a shorter way.
 */
export function readPlainRecords(query: unknown): void {
  if (!is(query, PreparedQuery)) return
  const { fields } = query as unknown as { fields?: Field[] }
  if (!fields?.every(({ path, field }) => path.length === 1 && is(field, Column))) return
  const columns = fields.map(({ path: [name], field }) => ({
    name: name!,
    decode: decoderOf(field as Column),
  }))
  const toRecord = (row: unknown[]) => {
    const record: Record<string, unknown> = {}
    for (let index = 0; index < columns.length; index++) {
      const { name, decode } = columns[index]!
      const value = row[index]
      record[name] = value === null || !decode ? value : decode(value)
    }
    return record
  }
  Object.assign(query, {
    all: (values?: Record<string, unknown>) => (query.values(values) as unknown[][]).map(toRecord),
    // What `get` takes, if it is there.
    customResultMapper: ([row]: [unknown[]]) => toRecord(row),
  })
}

/** Undefined: the value is what the driver gives. */
function decoderOf(column: Column): Decode | undefined {
  if (column.mapFromDriverValue === Column.prototype.mapFromDriverValue) return undefined
  return (value) => column.mapFromDriverValue(value)
}
