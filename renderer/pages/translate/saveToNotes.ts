import { preferenceService } from '@renderer/services/PreferenceService'
import { ipcApi } from '@renderer/services/ipcApi'

export const TRANSLATION_RESULT_TITLE_MAX_LENGTH = 80

/** Its first line. */
export const getTitleFromTranslationResult = (translation: string): string =>
  (translation.trim().split(/\r?\n/)[0] ?? '').slice(0, TRANSLATION_RESULT_TITLE_MAX_LENGTH)

/** As a new note beside the others. */
export async function saveToNotes(translation: string): Promise<void> {
  const own = await preferenceService.get('feature.notes.path')
  const folder = own || (await ipcApi.request('app.get_info')).notesPath
  await window.api.file.mkdir(folder)
  const { safeName } = await window.api.file.checkFileName(
    folder,
    getTitleFromTranslationResult(translation),
    true,
  )
  const separator = folder.includes('\\') ? '\\' : '/'
  await window.api.file.write(`${folder}${separator}${safeName}.md`, translation)
}
