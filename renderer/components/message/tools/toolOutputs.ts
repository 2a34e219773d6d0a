import { isRecord } from '@shared/utils/isRecord'

import { isMcpContent } from './outputMetadata'

/** What the tools of agents answer, as their views read it. Anything may come; what isn't understood is left out. */

/** Any output as a text. */
export function toText(output: unknown): string {
  if (output === undefined || output === null) return ''
  if (typeof output === 'string') return output
  const content = isRecord(output) ? output['content'] : output
  if (isMcpContent(content) && content.length > 0) {
    return content.flatMap(({ text }) => text || []).join('\n\n')
  }
  return JSON.stringify(output, null, 2) ?? ''
}

const OUTPUT_LENGTH_LIMIT = 20_000

interface TruncatedOutput {
  data: string
  isTruncated: boolean
  /** Of the whole text. */
  originalLength: number
  /** Has the whole text. */
  file?: string
}

/** How the program of an agent hands a long output to its model: "(575.1KB). Full output saved to: …", and its beginning. */
const LONG_OUTPUT =
  /^<persisted-output>\n.*\(([\d.]+) ?([KMG]?)B?(?:ytes)?\)\. Full output saved to: (.+)\n\n.*:\n([\s\S]*?)(?:\n\.\.\.)?\n<\/persisted-output>$/i

function readLongOutput(text: string): TruncatedOutput | undefined {
  const [, size, unit = '', file, data] = LONG_OUTPUT.exec(text.trim()) ?? []
  if (data === undefined) return undefined
  const originalLength = Math.round(Number(size) * 1024 ** ' KMG'.indexOf(unit.toUpperCase() || ' '))
  return { data, isTruncated: true, originalLength, file }
}

/** The beginning of a long output, up to the end of a line where one is near. */
export function truncateOutput(output: unknown, maxLength = OUTPUT_LENGTH_LIMIT): TruncatedOutput {
  // The program of an agent puts its own refusals between marks, for the model.
  const text = toText(output).replace(/^\s*<tool_use_error>([\s\S]*)<\/tool_use_error>\s*$/, '$1')
  const long = readLongOutput(text)
  if (long) return long
  const originalLength = text.length
  if (originalLength <= maxLength) return { data: text, isTruncated: false, originalLength }
  const start = text.slice(0, maxLength)
  const lineEnd = start.lastIndexOf('\n')
  return {
    data: lineEnd > maxLength * 0.8 ? start.slice(0, lineEnd) : start,
    isTruncated: true,
    originalLength,
  }
}

/** The break at the end of a text begins no new line. */
export const countLines = (output: unknown): number => {
  const text = toText(output).replace(/\n$/, '')
  return text ? text.split('\n').length : 0
}

interface BashOutput {
  status?: string
  exit_code?: number
  stdout?: string
  stderr?: string
  timestamp?: string
  tool_use_error?: string
}

/** Reads "<stdout>…</stdout><exit_code>0</exit_code>"; undefined for what isn't written so. */
export function parseBashOutput(output: string | undefined): BashOutput | undefined {
  if (!output) return undefined
  const source = /<(?:status|tool_use_error)>/.test(output) ? `<root>${output}</root>` : output
  const parsed = new DOMParser().parseFromString(source, 'application/xml')
  if (parsed.querySelector('parsererror')) return undefined
  const read = (name: string) => parsed.getElementsByTagName(name)[0]?.textContent?.trim()
  const exitCode = Number.parseInt(read('exit_code') ?? '', 10)
  return {
    status: read('status'),
    exit_code: Number.isNaN(exitCode) ? undefined : exitCode,
    stdout: read('stdout'),
    stderr: read('stderr'),
    timestamp: read('timestamp'),
    tool_use_error: read('tool_use_error'),
  }
}

/** The text that "Read" has read. */
export function normalizeOutputString(output: unknown): string | undefined {
  if (!output) return undefined
  if (Array.isArray(output)) {
    return output
      .filter((block) => isRecord(block) && block['type'] === 'text' && typeof block['text'] === 'string')
      .map((block: { text: string }) => removeSystemReminderTags(block.text))
      .join('')
  }
  const file = isRecord(output) ? output['file'] : undefined
  const text = isRecord(file) ? file['content'] : output
  return typeof text === 'string' ? removeSystemReminderTags(text) : undefined
}

/** Notes of the agent's program to its model. */
const removeSystemReminderTags = (text: string): string =>
  text.replaceAll(/\s*<system-reminder>[\s\S]*?<\/system-reminder>\s*/g, '')

/** "Read" numbers its lines: "    12→text". */
export const stripLineNumbers = (text: string): string => text.replaceAll(/^ *\d+(?:→|\t)/gm, '')

interface ToolSearchOutput {
  matches: string[]
  message?: string
}

export function parseOutput(output: unknown): ToolSearchOutput {
  if (!output) return { matches: [] }
  if (typeof output === 'string') return { matches: [], message: output }
  const isReference = (item: unknown) =>
    isRecord(item) && item['type'] === 'tool_reference' && typeof item['tool_name'] === 'string'
  if (!Array.isArray(output) || !output.every(isReference)) {
    return { matches: [], message: JSON.stringify(output, null, 2) }
  }
  return { matches: output.map(({ tool_name: name }: { tool_name: string }) => name) }
}

/** The subagent goes on after its call has ended. */
export const isBackgroundAgentOutput = (output: unknown): boolean =>
  isRecord(output)
    ? output['status'] === 'async_launched' || output['status'] === 'remote_launched'
    : // The agent's program tells the model alone, in a text that is not meant for people.
      typeof output === 'string' && output.startsWith('Async agent launched')
