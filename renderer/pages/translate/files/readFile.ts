import { FILE_TYPE, type FileMetadata, isReadableDocument } from '@shared/data/file'

import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

const logger = loggerService.withContext('TranslatePage')

const MB = 1024 * 1024
const MAX_DOCUMENT_MB = 20
const MAX_TEXT_MB = 5

/** The text of a document or text file; undefined when there is none, which the person has been told. */
export async function readFileText(
  file: Pick<FileMetadata, 'path' | 'size' | 'ext'>,
): Promise<string | undefined> {
  const key = toast.loading({ title: i18n.t('translate.files.reading'), promise: new Promise(() => {}) })
  const text = await readOrTell(file)
  if (text?.trim()) {
    toast.success({ key, title: i18n.t('translate.files.read') })
    return text
  }
  toast.closeToast(key)
  if (text !== undefined) toast.warning(i18n.t('translate.files.no_text'))
  return undefined
}

async function readOrTell({ path, size, ext }: Pick<FileMetadata, 'path' | 'size' | 'ext'>) {
  const extension = ext.toLowerCase()
  const isDocument = isReadableDocument(extension)
  if (!isDocument) {
    let isText: boolean
    try {
      isText = (await window.api.file.get(path))?.type === FILE_TYPE.TEXT
    } catch (error) {
      tellFailure(error, 'translate.files.error.check_type', 'Failed to check file type.')
      return undefined
    }
    if (!isText) {
      logger.error('Unsupported file type.', { extension })
      // Folders and many programs have none.
      toast.error(
        extension
          ? i18n.t('common.file.not_supported', { type: extension })
          : i18n.t('chat.input.file_not_supported_count', { count: 1 }),
      )
      return undefined
    }
  }
  const limit = isDocument ? MAX_DOCUMENT_MB : MAX_TEXT_MB
  if (size > limit * MB) {
    toast.error(`${i18n.t('translate.files.error.too_large')} (0 ~ ${limit} MB)`)
    return undefined
  }
  try {
    return await (isDocument ? window.api.file.readExternal(path, true) : window.api.fs.readText(path))
  } catch (error) {
    tellFailure(error, 'translate.files.error.unknown', 'Failed to read file.')
    return undefined
  }
}
