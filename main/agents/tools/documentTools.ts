import fs from 'node:fs/promises'
import path from 'node:path'

import { z } from 'zod'

import { defineTool } from '../../ai/tools/toolServer'
import { loggerService } from '../../core/logger'
import { isMissing } from '../../files/pathGuards'
import { isDocument, readDocument } from '../../files/documents/readDocument'
import { decodeTextBufferIfText } from '../../files/textDecoding'
import type { SessionContext } from '../settings/SessionContext'
import { resolveWorkspaceFile } from './workspaceFile'

const logger = loggerService.withContext('DocumentTools')

const OUTPUT_MAX_AGE_MS = 24 * 60 * 60 * 1000

export const createDocumentTools = ({ session, dataPath }: SessionContext) => [
  defineTool({
    name: 'to_markdown',
    description:
      'Convert a document of the workspace (PDF, Word, Excel, PowerPoint, OpenDocument, EPUB, RTF, HTML, CSV) to Markdown. Answers the `path` of a Markdown file for your file tools; it is kept for a day.',
    input: z.object({ path: z.string().min(1).describe('The document, relative to the workspace') }),
    async call({ path: requested }, { signal }) {
      const { filename, content } = await resolveWorkspaceFile(session.workspace.path, requested)
      signal.throwIfAborted()
      const ext = path.extname(filename).slice(1)
      const text = isDocument(ext)
        ? await readDocument(content, { ext, signal })
        : await decodeTextBufferIfText(content)
      const markdown = text?.trim()
      if (!markdown) throw new Error('Document conversion produced no text')
      signal.throwIfAborted()
      const folder = path.join(dataPath, 'tmp/to-markdown')
      await fs.mkdir(folder, { recursive: true })
      await cleanupStaleOutputs(folder)
      const file = path.join(folder, `${crypto.randomUUID()}.md`)
      await fs.writeFile(file, markdown, { flag: 'wx' })
      return JSON.stringify({ path: file, chars: markdown.length })
    },
  }),
]

async function cleanupStaleOutputs(folder: string): Promise<void> {
  const oldest = Date.now() - OUTPUT_MAX_AGE_MS
  const removeStale = async (file: string) => {
    const stats = await fs.lstat(file)
    if (stats.isFile() && stats.mtimeMs < oldest) await fs.rm(file)
  }
  try {
    const names = (await fs.readdir(folder)).filter((name) => name.endsWith('.md'))
    await Promise.all(
      names.map((name) =>
        removeStale(path.join(folder, name)).catch((error: unknown) => {
          // Another session was quicker.
          if (!isMissing(error)) throw error
        }),
      ),
    )
  } catch (error) {
    logger.warn('Failed to clean stale document conversion outputs', { folder, error })
  }
}
