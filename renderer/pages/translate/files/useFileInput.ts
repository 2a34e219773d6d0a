import { createFilePathHandle, FILE_TYPE, type FileMetadata, getFileTypeByExt } from '@shared/data/file'
import { type ClipboardEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { readFileText } from './readFile'

const extensionOf = (name: string): string => /\.[^.]+$/.exec(name)?.[0].toLowerCase() ?? ''

/** Takes text out of documents, text files and pictures that people choose, drop or paste. */
export function useFileInput(onText: (text: string) => void) {
  const { t } = useTranslation()
  const [ocrJobs, setOcrJobs] = useState<{ jobId: string }[]>([])
  const isProcessing = useRef(false)
  const isOcrRunning = ocrJobs.length > 0

  const processFile = async (file: FileMetadata) => {
    if (getFileTypeByExt(file.ext.toLowerCase()) !== FILE_TYPE.IMAGE) {
      const text = await readFileText(file)
      if (text !== undefined) onText(text)
      return
    }
    try {
      const { id } = await ipcApi.request('file_processing.start_job', {
        feature: 'image_to_text',
        file: createFilePathHandle(file.path),
      })
      setOcrJobs((jobs) => [...jobs, { jobId: id }])
    } catch (error) {
      tellFailure(error, 'translate.files.error.ocr', 'Failed to start OCR job.')
    }
  }
  const processFiles = async (files: readonly FileMetadata[]) => {
    for (const file of files) await processFile(file)
  }

  const onPaste = async (event: ClipboardEvent) => {
    const { files, types } = event.clipboardData
    if (isProcessing.current || isOcrRunning || files.length === 0) return
    // What was copied from a document comes as a picture, too.
    if (types.includes('text/plain')) return
    event.preventDefault()
    isProcessing.current = true
    try {
      const file = await locate(files[0]!)
      if (file) await processFile(file)
    } catch (error) {
      tellFailure(error, 'chat.input.file_error', 'onPaste:')
    } finally {
      isProcessing.current = false
    }
  }

  /** A picture that was never on the disk gets a place there. */
  const locate = async (file: File): Promise<FileMetadata | undefined> => {
    let path = await window.api.file.getPathForFile(file)
    if (!path) {
      if (!file.type.startsWith('image/')) {
        toast.info(t('common.file.not_supported', { type: extensionOf(file.name) }))
        return undefined
      }
      path = await window.api.file.createTempFile(file.name)
      await window.api.file.write(path, new Uint8Array(await file.arrayBuffer()))
    }
    const found = await window.api.file.get(path)
    if (!found) toast.error(t('translate.files.error.unknown'))
    return found ?? undefined
  }

  return {
    processFiles,
    onPaste,
    isOcrRunning,
    ocrJobs,
    onOcrSettled: (jobId: string) => setOcrJobs((jobs) => jobs.filter((job) => job.jobId !== jobId)),
  }
}
