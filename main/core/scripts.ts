import path from 'node:path'

import { BUILD_ROOT, PROGRAM_ROOT } from './program.ts'

/**
 * What runs beside the main process, in threads or as programs on our own Node.js: files below `main/`, each built into
 * a file of its own. Tests run the sources, so these name the files that they import with their ending.
 */
export const SCRIPTS = [
  'data/db/keyStoreWorker',
  'data/db/logWorker',
  'export/documentWorker',
  'files/archive/archiveWorker',
  'files/documents/documentWorker',
  'files/pictures/pictureWorker',
  'knowledge/store/grepWorker',
  'knowledge/store/storeWorker',
  'local-models/ovms/installOvms',
  'local-models/worker/inferenceThread',
  'local-models/worker/inferenceWorker',
  'notes/searchWorker',
  'services/app/startHidden',
  'services/network/printMissingCertificates',
  'services/network/proxy/preload',
  'services/network/proxy/scriptWorker',
  'services/userData/relocation/databaseProbe',
  'startInstalled',
  'updates/placeVersion',
  'web/readable/readableWorker',
] as const

const [builtPart] = path.relative(BUILD_ROOT, import.meta.dirname).split(path.sep)
const isBuilt = builtPart === 'main' || builtPart === 'scripts'

export const scriptFile = (name: (typeof SCRIPTS)[number]): string =>
  isBuilt ? path.join(BUILD_ROOT, 'scripts', `${name}.js`) : path.join(PROGRAM_ROOT, 'main', `${name}.ts`)
