import fs from 'node:fs/promises'
import path from 'node:path'

import { getErrorMessage } from '@shared/utils/errorMessage'
import { KeyedMutex } from '@shared/utils/keyedMutex'
import { z } from 'zod'

import { atomicWriteFile } from '../../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../../core/fs'
import { loggerService } from '../../../core/logger'
import { exists } from '../../../files/fileOperations'
import { assertOutsideManagedStorageMutation } from '../../../files/store/blobs'
import { CONFINED, defineFileTool } from './fileTool'
import { isBinaryFile } from './isBinaryFile'
import { findFile } from './readTools'
import { replaceWithFuzzyMatch } from './replaceWithFuzzyMatch'
import { validateEntryPath, validatePath } from './validatePath'

const logger = loggerService.withContext('Mcp:FileSystemServer')

/** Models call several tools at once; the second edit of a file must see the first. */
const changing = new KeyedMutex()

const countLines = (text: string) => text.split('\n').length

// ---- edit -----------------------------------------------------------------------------------------------

export const editTool = defineFileTool({
  name: 'edit',
  description: `Replaces a text in a file.

- Read the file first
- Keep the exact indentation that read shows after the line numbers, and never put line numbers into \`old_string\` or \`new_string\`
- Prefer editing existing files to creating new ones; an empty \`old_string\` creates the file or replaces all of it
- Fails when \`old_string\` is not found, when it occurs several times (give more surrounding lines, or use \`replace_all\`), and when it equals \`new_string\`
- \`replace_all\` replaces every occurrence, for example to rename something
- ${CONFINED}`,
  inputSchema: z.object({
    file_path: z.string().describe('The file to change'),
    old_string: z.string().describe('The text to replace'),
    new_string: z.string().describe('The text to put in its place'),
    replace_all: z.boolean().default(false).describe('Replace every occurrence'),
  }),
  async run({ file_path: requested, old_string, new_string, replace_all }, { baseDir }) {
    const file = await validatePath(requested, baseDir)
    await assertOutsideManagedStorageMutation(file)
    return changing.runExclusive(file, async () => {
      const relative = path.relative(baseDir, file)
      const isThere = await exists(file)
      if (isThere) await findFile(file, requested)
      if (old_string === '') {
        await fs.mkdir(path.dirname(file), { recursive: true })
        await writeText(file, new_string)
        const action = isThere ? 'Overwrote file' : 'Created new file'
        return `${action}: ${relative}\nLines: ${countLines(new_string)}`
      }
      if (!isThere) throw new Error(`File not found: ${requested}`)
      const before = await readText(file, requested)
      const after = replaceWithFuzzyMatch(before, old_string, new_string, replace_all)
      await writeText(file, after)
      const change = countLines(after) - countLines(before)
      return [
        `Edited: ${relative}`,
        ...(change === 0 ? [] : [`${change > 0 ? '+' : ''}${change} lines`]),
      ].join('\n')
    })
  },
})

/** What isn't UTF-8 would be damaged where nothing was to change. */
async function readText(file: string, requested: string): Promise<string> {
  if (await isBinaryFile(file)) throw new Error(`Cannot edit binary file: ${requested}`)
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(await fs.readFile(file))
  } catch {
    throw new Error(`Cannot edit a file that is not UTF-8 text: ${requested}`)
  }
}

// ---- write ----------------------------------------------------------------------------------------------

export const writeTool = defineFileTool({
  name: 'write',
  description: `Writes a text file.

- Replaces the whole content of a file that is there; use edit to change a part of it
- Missing parent directories are created
- ${CONFINED}`,
  inputSchema: z.object({
    file_path: z.string().describe('The file to write'),
    content: z.string().describe('Its whole content'),
  }),
  async run({ file_path: requested, content }, { baseDir }) {
    const file = await validatePath(requested, baseDir)
    await assertOutsideManagedStorageMutation(file)
    return changing.runExclusive(file, async () => {
      await fs.mkdir(path.dirname(file), { recursive: true }).catch((error: unknown) => {
        throw new Error(`Failed to create parent directory: ${getErrorMessage(error)}`)
      })
      const isThere = await exists(file)
      await writeText(file, content).catch((error: unknown) => {
        throw new Error(`Failed to write file: ${getErrorMessage(error)}`)
      })
      return [
        `${isThere ? 'Updated' : 'Created'} file: ${path.relative(baseDir, file)}`,
        `Size: ${Buffer.byteLength(content)} bytes`,
        `Lines: ${countLines(content)}`,
      ].join('\n')
    })
  },
})

async function writeText(file: string, text: string): Promise<void> {
  const mode = await fs.stat(file).then(
    (stats) => stats.mode,
    () => undefined,
  )
  if (mode !== undefined) await fs.access(file, fs.constants.W_OK) // A protected file would be replaced all the same.
  await atomicWriteFile(file, text, { mode })
  logger.info('File written', { file, size: text.length })
}

// ---- delete ---------------------------------------------------------------------------------------------

export const deleteTool = defineFileTool({
  name: 'delete',
  description: `Deletes a file or a directory for good.

- A directory that is not empty needs \`recursive\`
- Of a link only the link itself is deleted
- ${CONFINED} The root itself can't be deleted`,
  inputSchema: z.object({
    path: z.string().describe('The file or directory to delete'),
    recursive: z.boolean().default(false).describe('Delete a directory with all that is in it'),
  }),
  async run({ path: requested, recursive }, { baseDir }) {
    const target = await validateEntryPath(requested, baseDir)
    await assertOutsideManagedStorageMutation(target)
    const stats = await fs.lstat(target).catch(() => undefined)
    if (!stats) throw new Error(`Path not found: ${requested}`)
    const isDirectory = stats.isDirectory()
    try {
      if (!isDirectory) await fs.unlink(target)
      else if (recursive) await fs.rm(target, { recursive: true, force: true })
      else await fs.rmdir(target)
    } catch (error) {
      if (isNodeError(error, 'ENOTEMPTY') || isNodeError(error, 'EEXIST')) {
        throw new Error(
          `Directory not empty: ${requested}. Use recursive=true to delete non-empty directories.`,
        )
      }
      throw new Error(`Failed to delete: ${getErrorMessage(error)}`)
    }
    logger.info('Path deleted', { target, isDirectory, recursive })
    const kind = isDirectory ? `Directory deleted${recursive ? ' (recursive)' : ''}` : 'File deleted'
    return `${kind}: ${path.relative(baseDir, target)}`
  },
})
