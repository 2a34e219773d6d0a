import type { ReportEntry } from '@shared/ipc/migration'

import { t } from '../../core/i18n'
import type { MigrationReason, MigratorId } from './types'

/** A person looks through some names; a thousand of them only say "many". */
const MAX_NAMES = 20

/** Counts what could not be taken over, by subject and reason. */
export class MigrationReport {
  private readonly known = new Map<string, ReportEntry>()

  /** In the order in which they came up. */
  get entries(): ReportEntry[] {
    return [...this.known.values()]
  }

  add(migrator: MigratorId, reason: MigrationReason, name: string, isLeftOut: boolean): void {
    const key = `${migrator} ${reason} ${isLeftOut}`
    let entry = this.known.get(key)
    if (!entry) {
      const subject = t(`migration.migrators.${migrator}`)
      entry = { subject, reason: t(`migration.reasons.${reason}`), isLeftOut, count: 0, names: [] }
      this.known.set(key, entry)
    }
    entry.count += 1
    if (name && entry.names.length < MAX_NAMES) entry.names.push(name)
  }
}
