import { eq } from 'drizzle-orm'

import { mcpServerTable } from '../schema'
import type { Seeder } from './SeedRunner'

/** Older versions kept these readable. */
export class McpAddressSealer implements Seeder {
  readonly name = 'mcpAddressSealer'
  readonly description = 'Seal the addresses and arguments of MCP servers'
  readonly version = '1'

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => {
      const { id, baseUrl, args, updatedAt } = mcpServerTable
      for (const row of tx.select({ id, baseUrl, args, updatedAt }).from(mcpServerTable).all()) {
        tx.update(mcpServerTable).set(row).where(eq(id, row.id)).run()
      }
    })
}
