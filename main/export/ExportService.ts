import { type AppWindow, dialogs } from '@runtime'

import { sanitizeFilename } from '@shared/data/file'

import { atomicWriteFile } from '../core/atomicFiles/atomicWrite'
import { t } from '../core/i18n'
import { loggerService } from '../core/logger'
import { makeWordDocument } from './makeDocument'
import type { WordPayload } from './wordDocument'

const logger = loggerService.withContext('ExportService')

/** Asks where to put the document, and writes it there; nothing when the user wants none after all. */
export async function exportToWord(
  payload: WordPayload,
  fileName: string,
  window?: AppWindow,
): Promise<void> {
  try {
    const document = await makeWordDocument(payload)
    const { filePath } = await dialogs.showSaveDialog(
      {
        title: t('dialog.save_file'),
        defaultPath: sanitizeFilename(fileName),
        filters: [{ name: t('dialog.word_document'), extensions: ['docx'] }],
      },
      window,
    )
    if (!filePath) return
    await atomicWriteFile(filePath, document)
    logger.debug('Document exported successfully')
  } catch (error) {
    logger.error('Export to Word failed:', error)
    throw error
  }
}
