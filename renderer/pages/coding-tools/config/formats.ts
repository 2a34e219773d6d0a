import { parse as parseToml, patch as patchToml, stringify as writeToml } from '@decimalturn/toml-patch'
import { CLI_CONFIG_FILE_SPECS, type CliConfigTarget } from '@shared/data/codingTool'
import { isRecord } from '@shared/utils/isRecord'
import { parse as parseJsonc, type ParseError } from 'jsonc-parser'

import { asSettings, isSameValue, type Settings } from './settings'

interface Format {
  /** Throws what is wrong, without a word of the text: it may hold keys. */
  parse: (text: string) => Settings
  /** The text with new values. Comments and layout stay where that can be done. */
  change: (text: string, settings: Settings) => string
}

const FORMATS: Record<(typeof CLI_CONFIG_FILE_SPECS)[CliConfigTarget]['language'], Format> = {
  json: { parse: parseJsonOrThrow, change: writeJson },
  toml: { parse: parseTomlOrThrow, change: changeToml },
  dotenv: { parse: parseDotenv, change: changeDotenv },
}

const formatOf = (target: CliConfigTarget) => FORMATS[CLI_CONFIG_FILE_SPECS[target].language]

export function parseConfigFile(target: CliConfigTarget, text: string, path?: string): Settings {
  try {
    return formatOf(target).parse(text)
  } catch (error) {
    const spec = CLI_CONFIG_FILE_SPECS[target]
    throw new Error(
      `Failed to parse ${spec.label} at ${path ?? `~/${spec.path}`}: ${(error as Error).message}`,
    )
  }
}

export function changeConfigFile(target: CliConfigTarget, text: string, settings: Settings): string {
  const { parse, change } = formatOf(target)
  return isSameValue(parse(text), settings) ? text : change(text, settings)
}

// ---- JSON -------------------------------------------------------------------------------------------------------

/** Comments and trailing commas are fine: these programs take them, too. */
export function parseJsonOrThrow(text: string): Settings {
  if (!text.trim()) return {}
  const errors: ParseError[] = []
  const root: unknown = parseJsonc(text, errors, { allowTrailingComma: true })
  if (errors.length > 0) throw new Error(`invalid JSONC (${errors.length} parse error(s))`)
  if (!isRecord(root)) throw new Error('invalid JSONC root: expected an object')
  return root
}

/** Plain: not all of them take what people write. */
function writeJson(_before: string, settings: Settings): string {
  return `${JSON.stringify(settings, null, 2)}
`
}

// ---- TOML -------------------------------------------------------------------------------------------------------

function parseTomlOrThrow(text: string): Settings {
  try {
    return asSettings(parseToml(text))
  } catch (error) {
    // Its message quotes the line, and that may hold a key.
    const { line, column } = error as { line?: number; column?: number }
    throw new Error(line === undefined ? 'invalid TOML' : `invalid TOML in line ${line}, column ${column}`)
  }
}

function changeToml(text: string, settings: Settings): string {
  try {
    const patched = patchToml(text, settings)
    if (isSameValue(parseToml(patched), settings)) return patched
  } catch {
    // A layout that can't be kept: the content counts.
  }
  return writeToml(settings)
}

// ---- environment files ------------------------------------------------------------------------------------------

interface DotenvBlock {
  /** Absent for comments, empty lines and whatever is no entry. */
  key?: string
  lines: readonly string[]
}

const ENTRY = /^\s*(?:export\s+)?([\w.-]+)\s*=\s*(.*)$/
const QUOTES = ['"', "'", '`']

/** Entries with all their lines, and the lines between them: put together again they are the file. */
export function splitDotenvBlocks(text: string): DotenvBlock[] {
  const lines = text.split(/\r?\n/)
  if (lines.at(-1) === '') lines.pop()
  const blocks: DotenvBlock[] = []
  for (let at = 0; at < lines.length;) {
    const [, key, value = ''] = ENTRY.exec(lines[at]!) ?? []
    const end = key === undefined ? at : findEnd(lines, at, value)
    blocks.push({ ...(key !== undefined && { key }), lines: lines.slice(at, end + 1) })
    at = end + 1
  }
  return blocks
}

/** The line in which a quoted value closes; a quote that never does is part of a value of one line. */
function findEnd(lines: readonly string[], start: number, value: string): number {
  const quote = QUOTES.find((mark) => value.startsWith(mark))
  if (!quote || closes(value.slice(1), quote)) return start
  const end = lines.findIndex((line, at) => at > start && closes(line, quote))
  return end < 0 ? start : end
}

const closes = (text: string, quote: string) => new RegExp(String.raw`(?<!\\)${quote}`).test(text)

function parseDotenv(text: string): Settings {
  return Object.fromEntries(
    splitDotenvBlocks(text).flatMap(({ key, lines }) =>
      key === undefined ? [] : [[key, readDotenvValue(lines.join('\n'))]],
    ),
  )
}

function readDotenvValue(entry: string): string {
  const value = entry.slice(entry.indexOf('=') + 1).trim()
  const quoted = /^(["'`])((?:\\[\s\S]|(?!\1)[\s\S])*)\1/.exec(value)
  if (!quoted) return value.replace(/\s*#.*$/, '').trim()
  const [, quote, inner = ''] = quoted
  return quote === '"' ? inner.replaceAll('\\n', '\n').replaceAll('\\r', '\r') : inner
}

function changeDotenv(text: string, settings: Settings): string {
  const before = parseDotenv(text)
  const blocks = splitDotenvBlocks(text)
  const kept = blocks.filter(({ key }) => key === undefined || before[key] === settings[key])
  const added = Object.entries(settings).filter(([key, value]) => before[key] !== value)
  const lines = [...kept.flatMap((block) => block.lines), ...added.map(writeDotenvEntry)]
  return lines.map((line) => `${line}\n`).join('')
}

function writeDotenvEntry([key, value]: [string, unknown]): string {
  const text = String(value)
  if (/^[\w./:@+,=-]*$/.test(text)) return `${key}=${text}`
  // These files know no escaped quotes: the one that the value doesn't hold goes around it.
  const quote = ["'", '"', '`'].find((mark) => !text.includes(mark)) ?? "'"
  return `${key}=${quote}${text}${quote}`
}
