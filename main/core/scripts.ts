import path from 'node:path'

import { BUILD_ROOT, PROGRAM_ROOT } from './program.ts'

/**
 * Entry files of worker threads and of programs that run on our own Node.js, below `main/`; each is built into a file
 * of its own. Tests run the sources, so these files import others with their file extension.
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
