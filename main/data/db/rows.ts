import { isDeepStrictEqual } from 'node:util'

export const timestampToISO = (milliseconds: number): string => new Date(milliseconds).toISOString()

let lastTime = 0

/** The time, but never the same twice: what is sorted or told apart by it stays in order and apart. */
export const uniqueTime = (): number => (lastTime = Math.max(Date.now(), lastTime + 1))

type WithoutNulls<Row> = {
  [Field in keyof Row]: null extends Row[Field] ? Exclude<Row[Field], null> | undefined : Row[Field]
}

/** For records that leave out what they don't have. */
export function nullsToUndefined<Row extends object>(row: Row): WithoutNulls<Row> {
  return Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as WithoutNulls<Row>
}

export const timesOf = (row: { createdAt: number; updatedAt: number }) => ({
  createdAt: timestampToISO(row.createdAt),
  updatedAt: timestampToISO(row.updatedAt),
})

/** The given fields whose value is new, or undefined when none is: then there is nothing to write. */
export function changesOf<Row extends object>(row: Row, input: Partial<Row>): Partial<Row> | undefined {
  const changed = Object.entries(input).filter(
    ([field, value]) => value !== undefined && !isDeepStrictEqual(value, row[field as keyof Row]),
  )
  return changed.length > 0 ? (Object.fromEntries(changed) as Partial<Row>) : undefined
}
