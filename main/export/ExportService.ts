import { type AppWindow, dialogs, type FileFilter } from '@runtime'

import { sanitizeFilename, toFileTitle } from '@shared/data/file'

import { atomicWriteFile } from '../core/atomicFiles/atomicWrite'
import { t } from '../core/i18n'
import { loggerService } from '../core/logger'
import { makeSpreadsheet, makeWordDocument } from './makeDocument'
import type { WordPayload } from './wordDocument'

const logger = loggerService.withContext('ExportService')

/** Asks where to put the document, and writes it there; false when the user wants none after all. */
export async function exportToWord(
  payload: WordPayload,
  fileName: string,
  window?: AppWindow,
): Promise<boolean> {
  const filter = { name: t('dialog.word_document'), extensions: ['docx'] }
  return exportDocument('Word', await makeWordDocument(payload), filter, fileName, window)
}

/** The same for a table. */
export async function exportToExcel(
  rows: readonly (readonly string[])[],
  fileName: string,
  window?: AppWindow,
): Promise<boolean> {
  const filter = { name: t('dialog.excel_document'), extensions: ['xlsx'] }
  return exportDocument('Excel', await makeSpreadsheet(rows), filter, fileName, window)
}

async function exportDocument(
  program: string,
  document: Uint8Array,
  filter: FileFilter,
  fileName: string,
  window?: AppWindow,
): Promise<boolean> {
  try {
    const { filePath } = await dialogs.showSaveDialog(
      {
        title: t('dialog.save_file'),
        defaultPath: sanitizeFilename(toFileTitle(fileName)),
        filters: [filter],
      },
      window,
    )
    if (!filePath) return false
    await atomicWriteFile(filePath, document)
    logger.debug('Document exported successfully')
    return true
  } catch (error) {
    logger.error(`Export to ${program} failed:`, error)
    throw error
  }
}
