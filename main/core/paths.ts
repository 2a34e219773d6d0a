import { lstatSync, mkdirSync, mkdtempSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { app } from '@runtime'

import { INSTALL_FOLDER, UPDATES_FOLDER } from './installation/installation'
import { isLinux, isMac, isWin } from './platform'
import { BUILD_ROOT, PROGRAM_ROOT } from './program'

export const ZENTRI_HOME_DIRNAME = '.zentristudio'
export const ZENTRI_HOME = path.join(os.homedir(), ZENTRI_HOME_DIRNAME)
export const BOOT_CONFIG_PATH = path.join(ZENTRI_HOME, 'boot-config.json')

/** Name of the program's folders in the standard locations of the system. */
const FOLDER_NAME = 'zentri-studio'

/**
 * Folder of the logs. It is outside of the user data, because logging starts before their location is known, and logs
 * outlive a reset.
 */
export const LOGS_DIR = isMac
  ? path.join(os.homedir(), 'Library/Logs', FOLDER_NAME)
  : isWin
    ? path.join(process.env.LOCALAPPDATA ?? path.join(os.homedir(), 'AppData/Local'), FOLDER_NAME, 'logs')
    : path.join(os.homedir(), '.local/state', FOLDER_NAME, 'logs')

/** The user-data folder of an installation that never chose another one. */
export const defaultUserData = (): string => path.join(app.getPath('appData'), FOLDER_NAME)

/**
 * The program's folder for temporary files. On Linux all users share the one around it, so another user may have taken
 * the name, by accident or to read and change our files.
 */
function ownTemp(): string {
  const temp = app.getPath('temp')
  if (!isLinux) return path.join(temp, FOLDER_NAME)
  const user = process.getuid!()
  const usual = path.join(temp, `${FOLDER_NAME}-${user}`)
  try {
    mkdirSync(usual, { recursive: true, mode: 0o700 })
    const found = lstatSync(usual)
    if (found.isDirectory() && found.uid === user) return usual
    return mkdtempSync(`${usual}-`)
  } catch {
    return usual // No folder can be created; the code that needs it reports the error.
  }
}

/**
 * All paths of the program. What belongs in a backup is below "Data"; what can be downloaded or created again (models,
 * tools, caches, the browser's profile) is beside it or in the home folder of the program.
 */
export function buildPathMap() {
  const userData = app.getPath('userData')
  const data = path.join(userData, 'Data')
  const home = path.join(app.getPath('home'), ZENTRI_HOME_DIRNAME)
  const resources = path.join(PROGRAM_ROOT, 'resources')
  const temp = ownTemp()
  const appData = app.getPath('appData')
  const agentTemplates = path.join(resources, 'agents')
  const tools = path.join(home, 'tools')

  return {
    'app.root': BUILD_ROOT,
    'app.root.resources': resources,
    'app.root.resources.binaries': path.join(resources, 'binaries'),
    'app.root.resources.scripts': path.join(resources, 'scripts'),
    'app.extra_resources': path.join(resources, 'extra'),
    'app.install': INSTALL_FOLDER,
    'app.updates': UPDATES_FOLDER,
    'app.exe_file': app.getPath('exe'),
    'app.userdata': userData,
    'app.userdata.data': data,
    'app.database.file': path.join(data, 'zentri-studio.sqlite'),
    // Text of answers that are still streaming; a part of the database, like its own log.
    'app.database.answers': path.join(data, 'zentri-studio.sqlite-answers'),
    'app.database.migrations': path.join(PROGRAM_ROOT, 'migrations'),
    'app.temp': temp,
    'app.logs': app.getPath('logs'),
    // The browser's profile, or a link to it: some browsers have to keep it elsewhere.
    'app.browser': path.join(userData, 'Browser'),
    // Only the browser writes crash dumps.
    'app.crash_dumps': path.join(userData, 'Browser/Crashpad'),

    'zentri.home': home,
    'zentri.bin': path.join(home, 'bin'),
    'zentri.config': path.join(home, 'config'),

    'sys.home': app.getPath('home'),
    'sys.appdata': appData,
    'sys.appdata.autostart': path.join(appData, 'autostart'),
    'sys.temp': app.getPath('temp'),
    'sys.downloads': app.getPath('downloads'),
    'sys.documents': app.getPath('documents'),
    'sys.desktop': app.getPath('desktop'),

    'feature.agents.data': path.join(data, 'Agents'),
    'feature.agents.builtin': agentTemplates,
    'feature.agents.assistant.manifest.file': path.join(
      agentTemplates,
      'zentri-assistant/product-manifest.json',
    ),
    'feature.agents.ripgrep.file': path.join(agentTemplates, 'ripgrep.conf'),
    'feature.agents.claude.root': path.join(data, 'Claude'),
    'feature.agents.claude.plans': path.join(data, 'Claude/plans'),
    'feature.agents.skills': path.join(data, 'Skills'),
    'feature.agents.skills.builtin': path.join(resources, 'skills'),
    'feature.agents.system_workspaces': path.join(data, 'Workspaces'),
    'feature.backup.restore.file': path.join(data, 'restore-journal.json'),
    'feature.backup.restore.staging': path.join(userData, 'restore-staging'),
    'feature.binary.data': tools,
    'feature.binary.data.isolated.appdata': path.join(tools, 'home/AppData/Roaming'),
    'feature.binary.data.isolated.localappdata': path.join(tools, 'home/AppData/Local'),
    // Sign-ins of this computer, and messages that arrive while the program restarts: not part of a backup.
    'feature.channels.data': path.join(userData, 'Channels'),
    'feature.channels.waiting.file': path.join(userData, 'Channels/waiting-messages.json'),
    'feature.dxt.uploads.temp': path.join(temp, 'dxt-uploads'),
    'feature.mcp': path.join(data, 'Mcp'),
    'feature.mcp.oauth': path.join(home, 'mcp-oauth'),
    'feature.mcp.workspace': path.join(home, 'mcp-workspace'),
    'feature.embedding.models': path.join(userData, 'Models/embedding'),
    'feature.file_processing.temp': path.join(temp, 'file-processing'),
    'feature.files.data': path.join(data, 'Files'),
    'feature.files.tempcopy.temp': path.join(temp, 'file-copies'),
    'feature.knowledgebase.data': path.join(data, 'KnowledgeBase'),
    'feature.lan_transfer.temp': path.join(temp, 'lan-transfer'),
    'feature.notes.data': path.join(data, 'Notes'),
    'feature.notes.unsaved': path.join(userData, 'Unsaved'),
    'feature.ocr.models': path.join(userData, 'Models/ocr'),
    'feature.onnxruntime': path.join(userData, 'Models/onnxruntime'),
    'feature.ovms.ovms': path.join(home, 'ovms/ovms'),
    'feature.ovms.patch': path.join(home, 'ovms/patch'),
    'feature.protocol.desktop_entries': path.join(
      process.env.XDG_DATA_HOME ?? path.join(app.getPath('home'), '.local/share'),
      'applications',
    ),
    'feature.provider_registry.data': path.join(resources, 'provider-registry'),
    'feature.trace': path.join(userData, 'Traces'),

    // Where the previous generation kept its data; the clean-up looks only below the program's own folders.
    'v1.cli.install': path.join(home, 'install'),
    'v1.database.file': path.join(home, 'legacy.sqlite'),
    'v1.agents.claude': path.join(userData, '.claude'),
  }
}

export type PathMap = ReturnType<typeof buildPathMap>
export type PathKey = keyof PathMap

/** Keys whose folder the first look-up creates; for a key ending in "file", the folder around it. */
export const CREATED_ON_USE: ReadonlySet<PathKey> = new Set<PathKey>([
  'app.userdata',
  'app.userdata.data',
  'app.database.file',
  'app.database.answers',
  'app.temp',
  'app.logs',
  'zentri.home',
  'feature.agents.data',
  'feature.agents.claude.root',
  'feature.agents.skills',
  'feature.agents.system_workspaces',
  'feature.backup.restore.file',
  'feature.backup.restore.staging',
  'feature.binary.data',
  'feature.binary.data.isolated.appdata',
  'feature.binary.data.isolated.localappdata',
  'feature.channels.data',
  'feature.channels.waiting.file',
  'feature.dxt.uploads.temp',
  'feature.mcp',
  'feature.mcp.oauth',
  'feature.embedding.models',
  'feature.files.data',
  'feature.files.tempcopy.temp',
  'feature.knowledgebase.data',
  'feature.lan_transfer.temp',
  'feature.notes.data',
  'feature.notes.unsaved',
  'feature.protocol.desktop_entries',
])
