import path from 'node:path'

import { desktop } from '@runtime'

import { VORELITH_PROTOCOL } from '@shared/ipc/protocol'

import { application } from '../../core/application'
import { parseCommandLine } from '../../core/commandLine'
import { INSTALL_FOLDER, STARTER } from '../../core/installation/installation'
import { startCommand } from '../../core/installation/startCommand'
import { PROGRAM_NAME } from '../../core/program'

/** The desktop knows the program by this name: links, notifications and global shortcuts hang on it. */
const DESKTOP_ID = 'io.vorelith.Vorelith'

/** The browser makes it of the address of the main window's page. */
const WINDOW_CLASS = 'chrome-vorelith.localhost__windows_main_index.html-Default'

/** A run that keeps its data elsewhere is a visitor: links go on to the program that the person uses. */
export async function registerWithDesktop(): Promise<void> {
  const { headless, userDataDir } = parseCommandLine(process.argv.slice(2))
  if (headless || userDataDir) return
  await desktop.registerProgram({
    id: DESKTOP_ID,
    name: PROGRAM_NAME,
    icon: path.join(STARTER ? INSTALL_FOLDER : application.getPath('app.root.resources'), 'icon.png'),
    isInMenu: STARTER !== undefined,
    scheme: VORELITH_PROTOCOL,
    windowClass: WINDOW_CLASS,
    command: startCommand(),
    launcher: path.join(application.getPath('zentri.bin'), 'vorelith-open-link'),
  })
}
