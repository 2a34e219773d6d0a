import { createHash } from 'node:crypto'

/** The version of a seeder that writes this data. */
export const digestOf = (data: unknown): string =>
  createHash('sha256').update(JSON.stringify(data)).digest('hex').slice(0, 16)
