import { eq, isNotNull, like } from 'drizzle-orm'

import { writePreference } from '../preferences'
import { mcpServerTable, preferenceTable, userProviderTable } from '../schema'
import type { Seeder } from './SeedRunner'

/** Older versions kept these readable; what is written again is sealed where it has to be. */
export class AddressSealer implements Seeder {
  // As it was called when it had only those to seal.
  readonly name = 'mcpAddressSealer'
  readonly description = 'Seal the addresses of services and the arguments of MCP servers'
  readonly version = '2'

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => {
      const { id, baseUrl, args, updatedAt } = mcpServerTable
      for (const row of tx.select({ id, baseUrl, args, updatedAt }).from(mcpServerTable).all()) {
        tx.update(mcpServerTable).set(row).where(eq(id, row.id)).run()
      }
      const { providerId, endpointConfigs, updatedAt: changedAt } = userProviderTable
      const providers = tx
        .select({ providerId, endpointConfigs, updatedAt: changedAt })
        .from(userProviderTable)
        .where(isNotNull(endpointConfigs))
        .all()
      for (const row of providers) {
        tx.update(userProviderTable).set(row).where(eq(providerId, row.providerId)).run()
      }
      const { key, value } = preferenceTable
      const addresses = tx.select({ key, value }).from(preferenceTable).where(like(value, '"%://%')).all()
      for (const row of addresses) writePreference(tx, row.key, JSON.parse(row.value!))
    })
}
