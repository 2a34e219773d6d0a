import type { ReportEntry } from '@shared/ipc/migration'

import { t } from '../../core/i18n'
import type { MigrationReason, MigratorId } from './types'

/** The records themselves, when nobody got to see them. */
type Subject = MigratorId | 'old_records'

/** A person looks through some names; a thousand of them only say "many". */
const MAX_NAMES = 20

/** Counts what could not be taken over, by subject and reason. */
export class MigrationReport {
  private readonly known = new Map<string, ReportEntry>()

  /** In the order in which they came up. */
  get entries(): ReportEntry[] {
    return [...this.known.values()]
  }

  add(about: Subject, reason: MigrationReason, name: string, isLeftOut: boolean): void {
    const key = `${about} ${reason} ${isLeftOut}`
    let entry = this.known.get(key)
    if (!entry) {
      const subject = about === 'old_records' ? t('migration.old_records') : t(`migration.migrators.${about}`)
      entry = { subject, reason: t(`migration.reasons.${reason}`), isLeftOut, count: 0, names: [] }
      this.known.set(key, entry)
    }
    entry.count += 1
    if (name && entry.names.length < MAX_NAMES) entry.names.push(name)
  }
}
