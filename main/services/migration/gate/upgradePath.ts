import { readFileSync } from 'node:fs'
import path from 'node:path'

import { t } from '../../../core/i18n'
import { loggerService } from '../../../core/logger'

const logger = loggerService.withContext('MigrationGate')

/** Older ones kept their data in ways that nobody reads any more. */
const V1_REQUIRED_VERSION = '1.9.12'
/** From this version on only what this generation has written is read; the one before still takes over the older. */
const V2_DIRECT_MIGRATION_CEILING = '3.0.0'
const V2_GATEWAY_SERIES = '2'

/** Why the data in a folder can't be taken over, in words for the person; nothing when they can. */
export function findUpgradeBlock(folder: string, currentVersion: string): string | undefined {
  const lines = readVersionLog(path.join(folder, 'version.log'))
  const previousVersion = lines?.findLast((version) => version.startsWith('1.'))
  const requiredVersion = V1_REQUIRED_VERSION
  if (!lines) return t('migration.blocked.no_version_log', { requiredVersion })
  if (!previousVersion) {
    logger.info('version.log names no previous version: the data are taken over')
    return undefined
  }
  if (isOlder(previousVersion, V1_REQUIRED_VERSION)) {
    return t('migration.blocked.v1_too_old', { previousVersion, requiredVersion })
  }
  // What comes before a release reads the same data as the release.
  if (isOlder(currentVersion.split('-', 1)[0]!, V2_DIRECT_MIGRATION_CEILING)) return undefined
  const gatewayVersion = V2_GATEWAY_SERIES
  return t('migration.blocked.v2_gateway_skipped', { previousVersion, currentVersion, gatewayVersion })
}

/** A line a start, the latest last. This generation writes it too, and its own versions say nothing of old data. */
function readVersionLog(file: string): string[] | undefined {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return undefined // Most often there is none.
  }
  return text.match(/\b\d+\.\d+\.\d+(?:-[\w.-]+)?/g) ?? []
}

/** What comes before a release, such as "1.9.12-beta.1", is older than that. */
function isOlder(version: string, than: string): boolean {
  const [release = '', preRelease] = version.split(/-(.*)/s)
  const order = release.localeCompare(than, 'en', { numeric: true })
  return order < 0 || (order === 0 && preRelease !== undefined)
}
