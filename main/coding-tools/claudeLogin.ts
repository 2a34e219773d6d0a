import { existsSync } from 'node:fs'
import path from 'node:path'

import { askProgram } from '@runtime/desktop/askProgram'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { isMac } from '../core/platform'
import { getShellEnv } from '../services/environment/shellEnvironment'

const logger = loggerService.withContext('CodeCliService')

/** Whether the person has signed in to Claude Code, the program, with their own account. */
export async function checkClaudeLogin(): Promise<boolean> {
  if (isMac) {
    const look = askProgram('security', ['find-generic-password', '-s', 'Claude Code-credentials'])
    return look.then(
      () => true,
      () => false, // That is how it says that there is none.
    )
  }
  try {
    const name = 'CLAUDE_CONFIG_DIR'
    const folder =
      (await getShellEnv())[name] ||
      process.env[name] ||
      path.join(application.getPath('sys.home'), '.claude')
    return existsSync(path.join(folder, '.credentials.json'))
  } catch (error) {
    logger.warn('Failed to probe Claude login state; reporting not signed in', error)
    return false
  }
}
