import { dialogs } from '@runtime'

import { kindOf } from '@shared/errors/failureKinds'
import { getErrorMessage } from '@shared/utils/errorMessage'

import type { BootConfigLoadError } from './bootConfig'

// All these dialogs appear before the preferences and their language are loaded, so their texts are English.

/**
 * Explains a failed start to the user. The errors of system and database are too technical for full or write-protected
 * disks.
 */
export function explainFailedStart(error: unknown): string {
  if (!(error instanceof Error)) return getErrorMessage(error)
  const kind = kindOf(error)
  if (kind === 'disk_full') return 'The disk with your data is full. Nothing is lost. Free some space on it.'
  const { path } = error as NodeJS.ErrnoException
  if (path && kind === 'disk_read_only')
    return `The disk with your data can only be read. Nothing is lost. Make it writable:\n${path}`
  if (path && kind === 'file_refused')
    return `Vorelith has no access to this. It may belong to another user, as after a start as administrator:\n${path}`
  return getErrorMessage(error)
}

/** Dialog about a service that has failed to start. Closing it means "exit". */
export async function askAboutFailedService(
  serviceName: string,
  cause: unknown,
  remedy?: string,
): Promise<'exit' | 'restart' | 'mend'> {
  // A database of a newer program version is refused at each start, so a restart doesn't help.
  const isFinal = cause instanceof Error && cause.name === 'NewerDatabaseError'
  const advice = isFinal ? '' : 'Restart it. If that does not help, send its log to support. '
  const { response } = await dialogs.showMessageBox({
    type: 'error',
    title: 'Unable to Start',
    message: 'Vorelith could not start.',
    detail: `${explainFailedStart(cause)}\n\n${advice}(${serviceName})`,
    buttons: ['Exit', 'Restart', ...(remedy ? [remedy] : [])],
    defaultId: 1,
    cancelId: 0,
  })
  return (['exit', 'restart', 'mend'] as const)[response] ?? 'exit'
}

const BOOT_CONFIG_TEXTS: Record<
  BootConfigLoadError['type'],
  { title: string; message: string; continueHint: string; fileHint: string; buttons: [string, string] }
> = {
  read_error: {
    title: 'Configuration File Read Error',
    message: 'The configuration file (boot-config.json) could not be read.',
    continueHint: 'Vorelith can continue with default settings, or you can restart to try again.',
    fileHint: 'The file will be preserved for manual inspection at:',
    buttons: ['Continue with Defaults', 'Restart'],
  },
  validation_error: {
    title: 'Configuration File Invalid',
    message: 'The configuration file (boot-config.json) contains invalid values.',
    continueHint:
      'Vorelith can continue — valid settings are kept and the invalid entries fall back to defaults — or you can repair the file and restart.',
    fileHint:
      '"Repair and Restart" rewrites the file, keeping the valid entries and resetting the invalid ones. Other options preserve it for manual inspection at:',
    buttons: ['Continue', 'Repair and Restart'],
  },
  parse_error: {
    title: 'Configuration File Corrupted',
    message: 'The configuration file (boot-config.json) contains invalid data.',
    continueHint: 'Vorelith can continue with default settings, or you can reset the file and restart.',
    fileHint:
      '"Reset and Restart" will delete the corrupted file. Other options preserve it for manual inspection at:',
    buttons: ['Continue with Defaults', 'Reset and Restart'],
  },
}

/**
 * Dialog about a configuration file that can't be loaded. "mend" is the second button, after which the program
 * restarts; closing the dialog means "exit".
 */
export async function askAboutBootConfig(error: BootConfigLoadError): Promise<'continue' | 'mend' | 'exit'> {
  const { title, message, continueHint, fileHint, buttons } = BOOT_CONFIG_TEXTS[error.type]
  const { response } = await dialogs.showMessageBox({
    type: 'warning',
    title,
    message,
    detail: `Error: ${error.message}\n\n${continueHint}\n\n${fileHint}\n${error.filePath}`,
    buttons: [...buttons, 'Exit'],
    defaultId: 0,
    cancelId: 2,
  })
  return (['continue', 'mend'] as const)[response] ?? 'exit'
}

/** Dialog about a data folder that can't be opened. Closing it means "exit". */
export async function askAboutMissingUserData(folder: string): Promise<'exit' | 'restart' | 'continue'> {
  const { response } = await dialogs.showMessageBox({
    type: 'warning',
    title: 'Data Folder Not Found',
    message: 'The folder with your data cannot be opened.',
    detail: `${folder}\n\nIf it is on another disk, connect the disk and try again. Vorelith can also continue without it: your chats, notes and settings come back once the folder is there at a start.`,
    buttons: ['Exit', 'Try Again', 'Continue Without It'],
    defaultId: 1,
    cancelId: 0,
  })
  return (['exit', 'restart', 'continue'] as const)[response] ?? 'exit'
}
