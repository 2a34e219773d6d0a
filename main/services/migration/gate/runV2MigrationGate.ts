import { existsSync } from 'node:fs'

import { app, dialogs } from '@runtime'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../../core/application'
import { bootConfigService } from '../../../core/bootConfig'
import { t } from '../../../core/i18n'
import { loggerService } from '../../../core/logger'
import { getNormalizedExecutablePath } from '../../../core/userDataLocation'
import { removeUnfinished } from '../../../data/migration/engine'
import { usesInstalledData } from '../../userData/installation'
import { commitUserDataRelocation } from '../../userData/relocation/storedRequest'
import { removeExport } from '../export/exportStores'
import { MigrationSession, type MigrationParts } from '../MigrationSession'
import { hasV1Data, isNewDatabase } from './oldData'
import { readLegacyEntries, selectLegacyUserData } from './selectLegacyUserData'
import { findUpgradeBlock } from './upgradePath'

const logger = loggerService.withContext('MigrationGate')

/**
 * Whoever comes from the previous generation is offered to take the data along. "handled": this start is for that alone.
 * An ordinary start only looks whether some files exist.
 */
export async function runV2MigrationGate(
  loadParts: () => Promise<MigrationParts>,
): Promise<'skipped' | 'handled'> {
  const userData = application.getPath('app.userdata')
  const databaseFile = application.getPath('app.database.file')
  const configFile = application.getPath('zentri.config', 'config.json')
  const mayLieElsewhere = usesInstalledData() && !hasChosenFolder() && existsSync(configFile)
  if ((hasV1Data(userData) || mayLieElsewhere) && isNewDatabase(databaseFile)) {
    if (mayLieElsewhere && (await goWhereTheDataAre(userData, configFile)) === 'handled') return 'handled'
    if (hasV1Data(userData)) {
      logger.info('Data of the previous generation were found', { userData })
      await clearTraces(databaseFile)
      await new MigrationSession(await loadParts(), findUpgradeBlock(userData, app.version)).open()
      return 'handled'
    }
  }
  void clearTraces(databaseFile)
  return 'skipped'
}

/** What a run has left that ended midway. */
async function clearTraces(databaseFile: string): Promise<void> {
  try {
    removeUnfinished(databaseFile)
    await removeExport()
  } catch (error) {
    logger.warn('Copies of old data stay on the disk', error)
  }
}

/** Here the person has moved the data with this generation, or this gate has found the old ones before. */
const hasChosenFolder = (): boolean =>
  getNormalizedExecutablePath() in bootConfigService.get('app.user_data_path')

/** By now the browser and the lock belong to the folder of this start, so another one takes a new start. */
async function goWhereTheDataAre(userData: string, configFile: string): Promise<'skipped' | 'handled'> {
  const currentExe = getNormalizedExecutablePath()
  const entries = readLegacyEntries(configFile, currentExe)
  const search = { currentUserData: userData, currentExe, currentVersion: app.version, entries }
  const found = selectLegacyUserData(search)
  logger.info('Looked for the user data of the previous generation', found)
  if (found.kind === 'default') return 'skipped'
  if (found.kind === 'inaccessible') return askAboutMissingFolder(found.path)
  try {
    await commitUserDataRelocation(found.target)
  } catch (error) {
    return quitWithDataLocationError(error)
  }
  await application.relaunch()
  return 'handled'
}

async function askAboutMissingFolder(folder: string): Promise<'skipped' | 'handled'> {
  await app.whenReady()
  const { response } = await dialogs.showMessageBox({
    type: 'warning',
    title: 'Vorelith',
    message: t('migration.errors.inaccessible', { folder }),
    buttons: [t('migration.errors.quit'), t('migration.errors.start_without')],
    defaultId: 0,
    cancelId: 0,
  })
  return response === 1 ? 'skipped' : application.forceExit(0)
}

async function quitWithDataLocationError(cause: unknown): Promise<'handled'> {
  logger.error('Failed to persist userData location; cannot continue', cause)
  await app.whenReady()
  await dialogs.showMessageBox({
    type: 'error',
    title: 'Data Location Error - Application Cannot Start',
    message: t('migration.errors.location_not_saved', { reason: getErrorMessage(cause) }),
    buttons: [t('migration.errors.quit')],
  })
  return application.forceExit(1)
}
