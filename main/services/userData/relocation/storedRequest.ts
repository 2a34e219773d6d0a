import type { BootConfigSchema } from '@shared/data/bootConfig'

import { application } from '../../../core/application'
import { fsyncDirectoryOf } from '../../../core/atomicFiles/atomicWrite'
import { bootConfigService } from '../../../core/bootConfig'
import { normalizeForComparison } from '../../../core/fs'
import { loggerService } from '../../../core/logger'
import { getNormalizedExecutablePath } from '../../../core/userDataLocation'
import { canonicalUserData, usesInstalledData } from '../installation'
import { canonicalPath } from './places'

const logger = loggerService.withContext('UserDataRelocation')

type Stored = NonNullable<BootConfigSchema['temp.user_data_relocation']>
export type RelocationRequest = Extract<Stored, { status: 'pending' }>
type FailedRelocation = Extract<Stored, { status: 'failed' }>

/** The move that this start must carry out, or whose failure it must show. */
export function readUserDataRelocationState(): Stored | undefined {
  const request = usesInstalledData() && bootConfigService.get('temp.user_data_relocation')
  if (!request) return undefined
  const currentUserData = canonicalUserData()
  if (normalizeForComparison(request.from) === normalizeForComparison(currentUserData)) return request
  logger.warn('Discarding stale userData relocation request', {
    requestedFrom: request.from,
    currentUserData,
  })
  clearUserDataRelocation()
  return undefined
}

/** From here on the data in `target` are those of this installation. */
export async function commitUserDataRelocation(target: string): Promise<void> {
  const exe = getNormalizedExecutablePath()
  const targetPath = await canonicalPath(target)
  persistOrUndo({
    'app.user_data_path': { ...bootConfigService.get('app.user_data_path'), [exe]: targetPath },
    'temp.user_data_relocation': null,
  })
  // A power cut must not bring the old file back: the copy would then count as a failed one.
  await fsyncDirectoryOf(application.getPath('zentri.home', 'boot-config.json'))
  logger.info('userData relocation committed', { exe, targetPath })
}

export function failUserDataRelocation(request: RelocationRequest, error: string): void {
  const failed: FailedRelocation = { ...request, status: 'failed', error, failedAt: new Date().toISOString() }
  tryToPersist({ 'temp.user_data_relocation': failed })
}

export const clearUserDataRelocation = (): void => tryToPersist({ 'temp.user_data_relocation': null })

// ---- the boot configuration ---------------------------------------------------------------------------------

/** All of it reaches the disk, or nothing has changed. */
export function persistOrUndo(values: Partial<BootConfigSchema>): void {
  const before = bootConfigService.getAll()
  try {
    setAll(values)
    bootConfigService.persist()
  } catch (error) {
    setAll(Object.fromEntries(Object.keys(values).map((key) => [key, before[key as keyof BootConfigSchema]])))
    throw error
  }
}

/** Where nobody could do anything about a failure: the next start then finds what it found this time. */
function tryToPersist(values: Partial<BootConfigSchema>): void {
  setAll(values)
  try {
    bootConfigService.persist()
  } catch (error) {
    logger.error('The state of the userData relocation cannot be stored', error)
  }
}

function setAll(values: Partial<BootConfigSchema>): void {
  for (const [key, value] of Object.entries(values)) {
    bootConfigService.set(key as keyof BootConfigSchema, value)
  }
}
