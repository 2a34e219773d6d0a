import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'

import { parse } from 'yaml'

import { getErrorMessage } from '@shared/utils/errorMessage'
import { isRecord } from '@shared/utils/isRecord'

import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { DESCRIPTOR, findDescriptor, getDirectorySize } from './skillFolders'

const logger = loggerService.withContext('SkillMetadata')

export interface SkillMetadata {
  /** The name of its folder. */
  filename: string
  name: string
  slug?: string
  description?: string
  version?: string
  author?: string
  tools: string[]
  tags: string[]
  /** In bytes; 0 when nobody asked. */
  size: number
  /** Of the descriptor alone. */
  contentHash: string
}

export class PluginError extends Error {
  override readonly name = 'PluginError'

  constructor(
    readonly code: 'INVALID_METADATA' | 'FILE_NOT_FOUND' | 'READ_FAILED',
    readonly path: string,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export async function parseSkillMetadata(
  folder: string,
  { calculateSize = true }: { calculateSize?: boolean } = {},
): Promise<SkillMetadata> {
  if (!path.isAbsolute(folder)) {
    throw new PluginError('INVALID_METADATA', folder, 'Skill folder path must be absolute')
  }
  const text = await readDescriptor(folder)
  const fields = readFrontmatter(text, folder)
  const filename = path.basename(folder)
  const inner = isRecord(fields.metadata) ? fields.metadata : {}
  return {
    filename,
    name: textOf(fields.name) ?? filename,
    slug: textOf(fields.slug),
    description: textOf(fields.description),
    version: textOf(fields.version) ?? textOf(inner.version),
    author: textOf(fields.author),
    tools: textsOf(fields.tools),
    tags: textsOf(fields.tags),
    size: calculateSize ? await measure(folder) : 0,
    contentHash: createHash('sha256').update(text).digest('hex'),
  }
}

async function readDescriptor(folder: string): Promise<string> {
  const wanted = path.join(folder, DESCRIPTOR)
  try {
    const file = await findDescriptor(folder)
    if (file) return await fs.readFile(file, 'utf8')
  } catch (error) {
    logger.error(`Failed to read ${DESCRIPTOR}`, { folder, error })
    throw new PluginError('READ_FAILED', wanted, getErrorMessage(error), { cause: error })
  }
  throw new PluginError('FILE_NOT_FOUND', wanted, t('skills.no_descriptor'))
}

async function measure(folder: string): Promise<number> {
  try {
    return await getDirectorySize(folder)
  } catch (error) {
    logger.warn('Failed to calculate skill folder size', { folder, error })
    return 0
  }
}

// ---- the head of the descriptor -------------------------------------------------------------------------

type Fields = Record<string, unknown>

function readFrontmatter(text: string, folder: string): Fields {
  const lines = frontmatterLines(text)
  if (!lines) return {}
  try {
    const fields: unknown = parse(lines.join('\n'), { logLevel: 'error' })
    return isRecord(fields) ? fields : {}
  } catch (error) {
    logger.warn(`Failed to parse ${DESCRIPTOR} frontmatter, attempting recovery`, { folder, error })
    return parseFrontmatterLoose(text)
  }
}

function frontmatterLines(text: string): string[] | undefined {
  const lines = text.replace(/^\uFEFF/, '').split(/\r?\n/)
  const end = lines.findIndex((line, index) => index > 0 && line.trim() === '---')
  return lines[0]!.trim() === '---' && end > 0 ? lines.slice(1, end) : undefined
}

/** Many people write no sound YAML: a description with a colon is enough. What they mean is plain all the same. */
function parseFrontmatterLoose(text: string): Fields {
  const fields: Record<string, string[]> = {}
  let collecting: string[] | undefined
  for (const line of frontmatterLines(text) ?? []) {
    const [, key, value = ''] = /^([\w-]+) *:\s*(.*)$/.exec(line) ?? []
    if (key === undefined) collecting?.push(line)
    else {
      fields[key] = [value]
      collecting = value ? undefined : fields[key]
    }
  }
  return Object.fromEntries(
    Object.entries(fields).map(([key, lines]) => [key, readLooseValue(lines.join('\n').trim())]),
  )
}

function readLooseValue(text: string): unknown {
  try {
    const value: unknown = parse(text, { logLevel: 'error' })
    // With a colon in it, a sentence looks like a mapping.
    if (!isRecord(value)) return value
  } catch {
    // Not even that is YAML: it is text.
  }
  return text
}

/** Versions are often written as numbers. */
const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() || undefined : undefined

const textsOf = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value]).flatMap((each) => textOf(each) ?? [])
