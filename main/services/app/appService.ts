import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'

import { askProgram } from '@runtime/desktop/askProgram'
import { windowsProgram } from '@runtime/desktop/windowsProgram'

import { application } from '../../core/application'
import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { startCommand } from '../../core/installation/startCommand'
import { loggerService } from '../../core/logger'
import { isDev, isLinux, isMac, isWin } from '../../core/platform'
import { PROGRAM_NAME } from '../../core/program'

const logger = loggerService.withContext('AppService')

export const appService = {
  /** Whether the program starts when the user logs in. */
  async setAppLaunchOnBoot(isEnabled: boolean): Promise<void> {
    if (isLinux) await setLinuxAutostart(isEnabled)
    if (isMac) await setMacLaunchAgent(isEnabled)
    if (isWin) await setWindowsRunKey(isEnabled)
  },
}

// ---- Linux ----------------------------------------------------------------------------------------------------

async function setLinuxAutostart(isEnabled: boolean): Promise<void> {
  const folder = application.getPath('sys.appdata.autostart')
  const file = path.join(folder, isDev ? 'vorelith-dev.desktop' : 'vorelith.desktop')
  if (!isEnabled) {
    try {
      await fs.unlink(file)
      logger.info('Removed autostart desktop file for Linux')
    } catch {
      // Then the system has no entry to start us by, or keeps it whatever we do.
    }
    return
  }
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Vorelith',
    'Comment=AI assistant for the desktop',
    `Exec=${startCommand().map(quoteForDesktopEntry).join(' ')}`,
    'Icon=vorelith',
    'Terminal=false',
    'StartupNotify=false',
    'Categories=Development;Utility;',
    'X-GNOME-Autostart-enabled=true',
    'Hidden=false',
  ]
  try {
    await fs.mkdir(folder, { recursive: true })
    await atomicWriteFile(file, entry.join('\n'))
    logger.info('Created autostart desktop file for Linux')
  } catch (error) {
    logger.error('Failed to set launch on boot for Linux:', error)
  }
}

/** Plain paths stand as they are; in all others the characters that mean something there lose their meaning. */
function quoteForDesktopEntry(argument: string): string {
  if (/^[\w./@:+,-]+$/.test(argument)) return argument
  const quoted = argument
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')
  return `"${quoted}"`
}

// ---- macOS and Windows ----------------------------------------------------------------------------------------

/** Interactive: the system would hold back what it takes for a service. */
async function setMacLaunchAgent(isEnabled: boolean): Promise<void> {
  const file = path.join(os.homedir(), 'Library/LaunchAgents/vorelith.plist')
  if (!isEnabled) return fs.rm(file, { force: true })
  const escape = (text: string) => text.replace(/[&<>]/g, (char) => `&#${char.charCodeAt(0)};`)
  const words = startCommand().map((argument) => `<string>${escape(argument)}</string>`)
  await fs.mkdir(path.dirname(file), { recursive: true })
  await atomicWriteFile(
    file,
    `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
  <key>Label</key><string>vorelith</string>
  <key>ProgramArguments</key><array>${words.join('')}</array>
  <key>RunAtLoad</key><true/>
  <key>ProcessType</key><string>Interactive</string>
</dict></plist>
`,
  )
}

const SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion'
const RUN_KEY = `${SETTINGS}\\Run`
/** Where the Task Manager notes that an entry of the other key must not start. */
const APPROVAL_KEY = `${SETTINGS}\\Explorer\\StartupApproved\\Run`

async function setWindowsRunKey(isEnabled: boolean): Promise<void> {
  const reg = (...args: string[]) => askProgram(windowsProgram('reg.exe'), args)
  const remove = async (key: string) => {
    const isSet = await reg('query', key, '/v', PROGRAM_NAME).then(
      () => true,
      () => false,
    )
    if (isSet) await reg('delete', key, '/v', PROGRAM_NAME, '/f')
  }
  if (!isEnabled) return remove(RUN_KEY)
  const command = startCommand()
    .map((argument) => `"${argument}"`)
    .join(' ')
  await reg('add', RUN_KEY, '/v', PROGRAM_NAME, '/t', 'REG_SZ', '/d', command, '/f')
  await remove(APPROVAL_KEY)
}
