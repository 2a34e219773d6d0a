import { createReadStream } from 'node:fs'
import { appendFile } from 'node:fs/promises'
import path from 'node:path'

import type { DexieReader } from './types'

/**
 * The tables of the old window as files, each a JSON list with one record a line: so a large one can be read record by
 * record.
 */
export class ExportedTables implements DexieReader {
  private readonly counts = new Map<string, number>()

  constructor(private readonly folder: string) {}

  /** Adds records, which are JSON texts; without any, the table is there and empty. */
  async write(table: string, records: readonly string[]): Promise<void> {
    const count = this.counts.get(table) ?? 0
    const lines = records.map((record, i) => `${count + i === 0 ? '[' : ','}${record}\n`)
    await appendFile(this.fileOf(table), lines.join(''), { mode: 0o600 })
    this.counts.set(table, count + records.length)
  }

  /** No more records come. */
  async finish(): Promise<void> {
    for (const [table, count] of this.counts) await appendFile(this.fileOf(table), count === 0 ? '[]' : ']')
  }

  tableExists = (table: string): boolean => this.counts.has(table)

  async readTable(table: string): Promise<unknown[]> {
    const records: unknown[] = []
    for await (const record of this.streamTable(table)) records.push(record)
    return records
  }

  async *streamTable(table: string): AsyncGenerator<unknown> {
    if (!this.tableExists(table)) return
    let rest = ''
    // Not `readline`: for that, more than line feeds end a line.
    for await (const piece of createReadStream(this.fileOf(table), 'utf8') as AsyncIterable<string>) {
      const lines = piece.split('\n')
      lines[0] = rest + lines[0]
      rest = lines.pop()!
      for (const line of lines) yield JSON.parse(line.slice(1))
    }
  }

  private fileOf = (table: string): string => path.join(this.folder, `${table}.json`)
}
