import fs from 'node:fs/promises'

import { getErrorMessage } from '@shared/utils/errorMessage'
import { z } from 'zod'

import { loggerService } from '../../../core/logger'
import { type FileInfo, fileNameOf } from '../fileInfo'
import { getService } from '../processorConfig'
import type { CapabilityHandler } from '../types'
import { ask, askJson, openFile, postJson } from './http'

const logger = loggerService.withContext('MistralOcr')

const uploadAnswer = z.object({ id: z.string() })
const addressAnswer = z.object({ url: z.string() })
const ocrPage = z.object({
  markdown: z.string().nullish(),
  /** The text has a link in the place of each, such as "[tbl-0.html](tbl-0.html)". */
  tables: z.array(z.object({ id: z.string(), content: z.string() })).nullish(),
})
const ocrAnswer = z.object({ pages: z.array(ocrPage) })

export const mistralDocument: CapabilityHandler = {
  mode: 'background',
  prepare(file, config, signal) {
    signal?.throwIfAborted()
    const service = connect(getService(config, 'document_to_markdown'))
    return {
      mode: 'background',
      async execute({ signal: runSignal, reportProgress }) {
        reportProgress(10)
        const fileId = await service.upload(file, runSignal)
        try {
          reportProgress(35)
          const address = await service.getAddress(fileId, runSignal)
          reportProgress(45)
          const document = { type: 'document_url', document_url: address }
          const markdownContent = await service.read(document, runSignal, { table_format: 'html' })
          reportProgress(85)
          if (!markdownContent) throw new Error('Mistral OCR returned empty markdown content')
          return { kind: 'markdown', markdownContent }
        } finally {
          await service.remove(fileId)
          reportProgress(95)
        }
      },
    }
  },
}

const IMAGE_MIME_BY_EXTENSION: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
  '.webp': 'image/webp',
}

export const mistralImage: CapabilityHandler = {
  mode: 'background',
  prepare(file, config, signal) {
    signal?.throwIfAborted()
    const service = connect(getService(config, 'image_to_text'))
    return {
      mode: 'background',
      async execute({ signal: runSignal }) {
        const extension = `.${file.ext ?? ''}`.toLowerCase()
        const mime = IMAGE_MIME_BY_EXTENSION[extension]
        if (!mime) throw new Error(`Unsupported image type for Mistral OCR: ${extension}`)
        const content = (await fs.readFile(file.path)).toString('base64')
        const document = { type: 'image_url', image_url: `data:${mime};base64,${content}` }
        return { kind: 'text', text: await service.read(document, runSignal) }
      },
    }
  },
}

const withTables = ({ markdown, tables }: z.infer<typeof ocrPage>): string =>
  (markdown ?? '').replace(
    /\[([^\]]+)\]\(\1\)/g,
    (link, name: string) => tables?.find(({ id }) => id === name)?.content ?? link,
  )

function connect({ apiHost, apiKey, modelId }: ReturnType<typeof getService>) {
  const headers = { Authorization: `Bearer ${apiKey}`, Accept: 'application/json' }
  const files = `${apiHost}/v1/files`
  return {
    async upload(file: FileInfo, signal: AbortSignal): Promise<string> {
      const body = new FormData()
      body.set('purpose', 'ocr')
      body.set('file', await openFile(file), fileNameOf(file))
      const request = { method: 'POST', headers, body, signal }
      return (await askJson('Mistral OCR file upload', files, request, uploadAnswer)).id
    },
    async getAddress(fileId: string, signal: AbortSignal): Promise<string> {
      const address = `${files}/${fileId}/url?expiry=24`
      return (await askJson('Mistral OCR signed URL request', address, { headers, signal }, addressAnswer))
        .url
    },
    /** Page after page. */
    async read(document: object, signal: AbortSignal, options: object = {}): Promise<string> {
      const request = postJson({ model: modelId, document, ...options }, headers, signal)
      const { pages } = await askJson('Mistral OCR request', `${apiHost}/v1/ocr`, request, ocrAnswer)
      return pages
        .map((page) => withTables(page).trim())
        .filter(Boolean)
        .join('\n\n')
        .trim()
    },
    /** Also when the rest has failed or was cancelled: nothing of the person's stays there. */
    async remove(fileId: string): Promise<void> {
      try {
        await ask('Mistral OCR file deletion', `${files}/${fileId}`, { method: 'DELETE', headers })
      } catch (error) {
        logger.warn('Failed to delete uploaded Mistral OCR file', { fileId, error: getErrorMessage(error) })
      }
    },
  }
}
