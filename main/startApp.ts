import { readFileSync } from 'node:fs'
import path from 'node:path'

import { app, dialogs } from '@runtime'

import { runBackupRestoreGate } from './backup/restore/promotion'
import { application } from './core/application'
import { getDialogTexts, t } from './core/i18n'
import { keepForTrial, postponeTrial } from './core/installation/trial'
import { askAboutMissingUserData } from './core/startDialogs'
import { getMissingUserData } from './core/userDataLocation'
import { firstServices } from './firstServices'
import { versionService } from './services/app/versionService'
import { runV2MigrationGate } from './services/migration/gate/runV2MigrationGate'
import { runUserDataRelocation } from './services/userData/relocation/runUserDataRelocation'

/** From the prepared process to the running program. `runtime` settles when windows can open, or can't. */
export async function startApp(runtime: Promise<void>): Promise<void> {
  dialogs.setTexts(getDialogTexts)
  dialogs.setIcon(readIcon)
  app.on('browser-lost', () => {
    // Preferences, and with them the language, end before it is said.
    application.lastWords = [t('browser_lost.title'), t('browser_lost.description')]
  })
  const missing = getMissingUserData()
  if (missing) {
    await runtime
    postponeTrial() // It would be over before somebody has looked for the disk.
    const answer = await askAboutMissingUserData(missing)
    if (answer === 'exit') application.forceExit(0)
    if (answer === 'restart') await application.relaunch()
  }
  keepDatabaseForTrial()
  // Gates stand here, before any service: each may take over this start.
  if ((await runUserDataRelocation()) === 'handled') return
  try {
    await runBackupRestoreGate()
    if ((await runV2MigrationGate(() => import('./migrators'))) === 'handled') return
  } catch (error) {
    await runtime // Else nobody could be told.
    throw error
  }
  application.registerAll(firstServices)
  application.registerApplicationIpc()
  const loadOthers = () => import('./otherServices')
  await Promise.all([runtime, application.bootstrap(async () => (await loadOthers()).registerOthers())])
  versionService.recordCurrentVersion()
  setImmediate((await loadOthers()).prepareModels)
}

/** The page of a dialog may load no file. */
const readIcon = (): string => {
  const file = path.join(application.getPath('app.root.resources'), 'icon.png')
  return `data:image/png;base64,${readFileSync(file, 'base64')}`
}

/** What an old version can no longer read once a new one had it. */
function keepDatabaseForTrial(): void {
  const database = application.getPath('app.database.file')
  const log = ['-wal', '-shm'].map((ending) => database + ending)
  keepForTrial([database, ...log, application.getPath('app.database.answers')])
}
