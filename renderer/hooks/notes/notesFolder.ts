import { ipcApi } from '../../services/ipcApi'
import { loggerService } from '../../services/LoggerService'
import { preferenceService } from '../../services/PreferenceService'

const logger = loggerService.withContext('NotesService')

const normalize = (path: string) => path.replaceAll('\\', '/').replace(/(?<=[^/:])\/+$/, '')

let defaultPath: string | undefined
async function getDefaultNotesPath(): Promise<string> {
  defaultPath ??= normalize((await ipcApi.request('app.get_info')).notesPath)
  return defaultPath
}

interface ResolvedNotesPath {
  path: string
  /** Whether the default folder replaces one that can't be used. */
  isFallback: boolean
}

/** Returns the wished folder if notes can be stored in it, else the default one. */
export async function resolveNotesPath(wished: string): Promise<ResolvedNotesPath> {
  const standard = await getDefaultNotesPath()
  const path = normalize(wished)
  if (!path || path === standard || path.startsWith(`${standard}/`)) {
    return { path: path || standard, isFallback: false }
  }
  try {
    if (await window.api.file.validateNotesDirectory(path)) return { path, isFallback: false }
    logger.warn('Invalid notes path, fallback to default', { path, standard })
  } catch (error) {
    logger.warn('Failed to validate notes directory, fallback to default', { path, error })
  }
  return { path: standard, isFallback: true }
}

/** The folder that the user has chosen for notes, or the default one. */
export const getNotesFolder = async (): Promise<string> =>
  (await resolveNotesPath(await preferenceService.get('feature.notes.path'))).path

/** Creates a note in the notes folder and resolves to its path. */
export const saveAsNote = async (name: string, text: string): Promise<string> =>
  ipcApi.request('notes.create', { folder: await getNotesFolder(), name, text })
