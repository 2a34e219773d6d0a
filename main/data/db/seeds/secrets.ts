import { and, eq, isNotNull, like, or } from 'drizzle-orm'

import { writePreference } from '../preferences'
import { mcpServerTable, preferenceTable, userProviderTable } from '../schema'
import type { Seeder } from './SeedRunner'

/** Older versions kept some of these readable and sealed others without need; what is written again is as it has to be. */
export class AddressSealer implements Seeder {
  // As it was called when it had only those to seal.
  readonly name = 'mcpAddressSealer'
  readonly description =
    'Seal the addresses of services and registries, the arguments of MCP servers and the access key of backups'
  readonly version = '5'

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => {
      const { id, baseUrl, registryUrl, args, updatedAt } = mcpServerTable
      const servers = tx.select({ id, baseUrl, registryUrl, args, updatedAt }).from(mcpServerTable).all()
      for (const row of servers) tx.update(mcpServerTable).set(row).where(eq(id, row.id)).run()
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
      const isReadable = or(
        like(value, '"%://%'),
        and(eq(key, 'data.backup.s3.access_key_id'), like(value, '"%')),
      )
      for (const row of tx.select({ key, value }).from(preferenceTable).where(isReadable).all())
        writePreference(tx, row.key, JSON.parse(row.value!))
    })
}
