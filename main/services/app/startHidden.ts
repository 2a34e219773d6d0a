import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import path from 'node:path'

import { PROGRAM_ROOT } from '../../core/program.ts'

/**
 * What Windows runs at login and for links. A program started there gets a console, which would stay on the screen as
 * long as it runs. So this one only does what `npm start` does, without a console, and is gone at once.
 */
const { scripts } = JSON.parse(readFileSync(path.join(PROGRAM_ROOT, 'package.json'), 'utf8')) as {
  scripts: { start: string }
}
const [, ...args] = scripts.start.split(' ')
spawn(process.execPath, [...args, ...process.argv.slice(2)], {
  cwd: PROGRAM_ROOT,
  detached: true,
  stdio: 'ignore',
  windowsHide: true,
}).unref()
