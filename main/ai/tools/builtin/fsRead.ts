import fs from 'node:fs/promises'
import path from 'node:path'

import type { Tool } from 'ai'
import { z } from 'zod'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { getToolCallContext } from '../requestContext'
import type { ToolEntry } from '../ToolRegistry'
import { paginate } from './readFile'

/** Reads what was put aside of large tool outputs, and nothing else. */
export const FS_READ_TOOL_NAME = 'fs_read'

const DEFAULT_READ_LIMIT = 2000
const DEFAULT_OUTPUT_CHAR_CAP = 32_000

const inputSchema = z.object({
  path: z.string().describe('Absolute path of the file'),
  offset: z.number().optional().describe('First line to read, from 1 on'),
  limit: z.number().optional().describe('Number of lines to read'),
})

interface LinePage {
  text: string
  startLine: number
  endLine: number
  totalLines: number
}
interface ReadError {
  kind: 'error'
  code: 'access-denied' | 'output-too-large' | 'read-failed'
  message: string
}
type FsReadResult = LinePage | ReadError

const fail = (code: ReadError['code'], message: string): ReadError => ({ kind: 'error', code, message })

export async function executeFsRead(
  { path: requested, offset, limit }: z.infer<typeof inputSchema>,
  allowedPaths: ReadonlySet<string>,
  charCap = DEFAULT_OUTPUT_CHAR_CAP,
): Promise<FsReadResult> {
  const file = await resolveAgainstAllowedPaths(requested, allowedPaths)
  if (!file) {
    return fail(
      'access-denied',
      'Only files named by <persisted-output> markers of this conversation can be read.',
    )
  }
  let content: string
  try {
    content = await fs.readFile(file, 'utf8')
  } catch (error) {
    return fail('read-failed', getErrorMessage(error))
  }
  const page = formatLines(divideLongLines(content.split('\n'), charCap), offset, limit)
  if (page.text.length <= charCap) return page
  const lines = page.endLine - page.startLine + 1
  const fitting = Math.floor((lines * charCap * 0.9) / page.text.length)
  const advice = `Call again with limit=${Math.max(1, fitting)}.`
  return fail('output-too-large', `${page.text.length} characters exceed the limit of ${charCap}. ${advice}`)
}

async function resolveAgainstAllowedPaths(
  requested: string,
  allowedPaths: ReadonlySet<string>,
): Promise<string | undefined> {
  const wanted = path.resolve(requested)
  if (allowedPaths.has(wanted)) return wanted
  const real = await realPathOf(wanted)
  if (!real) return undefined
  for (const allowed of allowedPaths) if ((await realPathOf(allowed)) === real) return real
  return undefined
}

const realPathOf = (file: string): Promise<string | undefined> => fs.realpath(file).catch(() => undefined)

/** The number before a line and its tab. */
const LINE_NUMBER_CHARS = 8

/** JSON often comes in one line. What is longer than an answer may be counts as several lines. */
function divideLongLines(lines: readonly string[], charCap: number): string[] {
  const longest = Math.max(1, charCap - LINE_NUMBER_CHARS)
  return lines.flatMap((line) => {
    if (line.length <= longest) return line
    const pieces: string[] = []
    for (let offset: number | undefined = 0; offset !== undefined;) {
      const piece = paginate(line, offset, longest)
      pieces.push(piece.text)
      offset = piece.nextOffset
    }
    return pieces
  })
}

function formatLines(lines: string[], offset = 1, limit = DEFAULT_READ_LIMIT): LinePage {
  if (lines.length > 1 && lines.at(-1) === '') lines.pop()
  const start = Math.max(0, (offset || 1) - 1)
  const end = Math.min(start + (limit || DEFAULT_READ_LIMIT), lines.length)
  const text = lines
    .slice(start, end)
    .map((line, index) => `${String(start + index + 1).padStart(6)}\t${line}`)
    .join('\n')
  return { text, startLine: start + 1, endLine: end, totalLines: lines.length }
}

const fsReadTool = {
  description: `Read a text file by absolute path.

Primary use: retrieving the full content behind a <persisted-output> marker — call with the path shown after "Full output saved to:". Markers from earlier turns work too (persisted outputs live as long as their message does). Only paths from this conversation's markers are readable; reads elsewhere return access-denied.

Pagination is line-based: pass \`offset\` (1-indexed line) + \`limit\` for large files; results include \`totalLines\`. The per-call output is bounded as a whole, and oversized pages return an \`output-too-large\` error with a file-specific recommended \`limit\`. A physical line larger than that bound (e.g. minified JSON) counts as several lines, each of which continues the one before without a break.

When reading a persisted output to summarize, analyze, or act on it, read sequential pages (advance \`offset\` to the returned \`endLine\` + 1) until you have covered 100% of the content. Before summarizing or drawing conclusions, state what fraction you actually read — and if you did not read all of it, say so explicitly rather than implying full coverage.

The persistence layer applies to non-read tools only; this tool never persists its own output — narrow the read (smaller \`limit\`) instead.`,
  inputSchema,
  execute(input, options) {
    const { persistedOutputPaths, toolOutputCharCap } = getToolCallContext(options).request
    return executeFsRead(input, persistedOutputPaths, toolOutputCharCap)
  },
  toModelOutput({ output }) {
    if ('kind' in output) return { type: 'error-text', value: `[Error: ${output.code}] ${output.message}` }
    const { text, startLine, endLine, totalLines } = output
    const remaining = totalLines - endLine
    const rest = `\n\n[showing lines ${startLine}-${endLine} of ${totalLines}; ${remaining} more — call again with offset=${endLine + 1} to continue]`
    return { type: 'text', value: remaining > 0 ? text + rest : text }
  },
} satisfies Tool<z.infer<typeof inputSchema>, FsReadResult>

export const createFsReadToolEntry = (): ToolEntry => ({
  name: FS_READ_TOOL_NAME,
  namespace: 'file',
  description: 'Read the full text of a tool output that was put aside',
  defer: 'never',
  tool: fsReadTool,
  truncatable: false,
  applies: ({ mayReadPersistedOutputs = false }) => mayReadPersistedOutputs,
})
