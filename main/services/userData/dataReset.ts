import { normalizeForComparison } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { canonicalUserData } from './installation'
import { putMarkerAside, readMarker, removeMarker } from './resetMarker'
import { wipeUserData, wipeV1RemigrationData } from './wipe'

const logger = loggerService.withContext('DataReset')

/**
 * Carries out the reset that the last run has prepared. Before anything opens a file of the user data, the browser
 * included. Never fails: what can't be removed stays, and the start goes on.
 */
export function runDataReset(): void {
  try {
    const marker = readMarker()
    if (!marker) return
    const current = canonicalUserData()
    if (normalizeForComparison(marker.canonicalPath) !== normalizeForComparison(current)) {
      logger.error('The data reset was meant for another folder and is ignored', {
        requested: marker.canonicalPath,
        current,
      })
      return putMarkerAside()
    }
    wipe(marker.operation === 'full_reset' ? wipeUserData : wipeV1RemigrationData)
  } catch (error) {
    logger.error('The data reset failed', error)
  }
}

function wipe(work: (failures: string[]) => void): void {
  const failures: string[] = []
  logger.info('Data reset starts')
  try {
    work(failures)
  } finally {
    removeMarker()
  }
  if (failures.length > 0) logger.error('The data reset had to leave files in place', { failures })
  else logger.info('Data reset complete')
}
