import { appendFileSync } from 'node:fs'

import { app } from '@runtime'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('VersionService')

export const versionService = {
  /** One line a completed start in "version.log", from which a later version learns what ran before it. */
  recordCurrentVersion(): void {
    try {
      appendFileSync(application.getPath('app.userdata', 'version.log'), `${app.version}\n`)
    } catch (error) {
      logger.error('The running version cannot be recorded', error)
    }
  },
}
