import { existsSync } from 'node:fs'
import path from 'node:path'

import { application } from '../../core/application'
import { isWin } from '../../core/platform'

export type Environment = Record<string, string>

// The managed tools live apart from the user's own: mise keeps them, and a shim for each, below one folder.

const toolsFolder = (...segments: string[]) =>
  path.join(application.getPath('feature.binary.data'), ...segments)

export const getBinaryShimsDir = (): string => toolsFolder('shims')

/** With these mise and its tools find their own folders and ask nobody anything. */
export function getBinaryExecutionEnv(): Environment {
  return {
    MISE_DATA_DIR: toolsFolder(),
    MISE_CONFIG_DIR: toolsFolder('config'),
    MISE_CACHE_DIR: toolsFolder('cache'),
    MISE_STATE_DIR: toolsFolder('state'),
    MISE_SHIMS_DIR: getBinaryShimsDir(),
    MISE_YES: '1',
    MISE_NO_ANALYTICS: '1',
    MISE_EXPERIMENTAL: '1',
    // Nothing but our own settings: those in the folder where a tool runs could run commands, and with MISE_YES nobody
    // would be asked.
    MISE_OVERRIDE_CONFIG_FILENAMES: toolsFolder('config', 'config.toml'),
    MISE_OVERRIDE_TOOL_VERSIONS_FILENAMES: 'none',
  }
}

/** A home for mise itself, so that it neither reads nor changes the user's settings. */
export function getBinaryIsolatedHomeEnv(): Environment {
  return {
    HOME: toolsFolder('home'),
    XDG_CONFIG_HOME: toolsFolder('xdg', 'config'),
    XDG_CACHE_HOME: toolsFolder('xdg', 'cache'),
    XDG_STATE_HOME: toolsFolder('xdg', 'state'),
    ...(isWin && {
      LOCALAPPDATA: application.getPath('feature.binary.data.isolated.localappdata'),
      APPDATA: application.getPath('feature.binary.data.isolated.appdata'),
    }),
  }
}

/** Where programs of ours lie: those that ship with the program, then the managed ones. */
export function getBinarySearchDirs(): string[] {
  return [application.getPath('zentri.bin'), getBinaryShimsDir(), toolsFolder()]
}

/** Not every dot begins an extension: "python3.12". */
export const PROGRAM_FILE = /\.(?:exe|cmd|bat)$/i

/** The file name of a program on this system. */
export function getBinaryName(name: string): string {
  return isWin && !PROGRAM_FILE.test(name) ? `${name}.exe` : name
}

/** The folder of the Git that comes with the Windows build, if it is there. */
export function getBundledGitDir(): string | undefined {
  const folder = path.join(application.getPath('app.extra_resources'), 'git', 'cmd')
  return isWin && existsSync(path.join(folder, 'git.exe')) ? folder : undefined
}

export function getBundledGitPath(): string | undefined {
  const folder = getBundledGitDir()
  return folder && path.join(folder, 'git.exe')
}
