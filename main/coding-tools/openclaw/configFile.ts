import { randomBytes } from 'node:crypto'
import fs from 'node:fs/promises'

import { isRecord } from '@shared/utils/isRecord'
import { applyEdits, modify, parse, type ParseError } from 'jsonc-parser'

import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../core/fs'
import { findSchemaAtPath, type JsonSchema, projectSchemaSupportedValue } from './configSchema'
import type { OpenClawModel, OpenClawProvider } from './modelSource'
import { openClawConfigPath, openClawFolder, OpenClawPreflightError } from './program'

/** Under this name the settings hold the chosen provider, whichever it is. */
const PROVIDER = 'vorelith'

/**
 * What we write, with the places below without which an entry would be of no use. The rest of the file belongs to the
 * person and to OpenClaw, whose pages change it, too.
 */
const MANAGED = {
  'gateway.mode': [],
  'gateway.port': [],
  'gateway.bind': [],
  'gateway.auth.mode': [],
  'gateway.auth.token': [],
  [`models.providers.${PROVIDER}`]: ['baseUrl', 'apiKey', 'api', 'models.[].id'],
  'agents.defaults.model': ['primary'],
} as const satisfies Record<string, readonly string[]>
type ManagedPath = keyof typeof MANAGED

/** Also for what lies below: "models.providers.vorelith.models.0.cost". */
export const isZentriManagedConfigPath = (path: string): boolean =>
  Object.keys(MANAGED).some((managed) => `${path}.`.startsWith(`${managed}.`))

interface OpenClawSettings {
  port: number
  provider: OpenClawProvider
  primaryModel: OpenClawModel
}

/** Points OpenClaw at a model, in the words of the installed version. */
export async function writeOpenClawConfig(settings: OpenClawSettings, schema: JsonSchema): Promise<void> {
  const text = await readConfig()
  const before = parseConfig(text)
  const model = readPath(before, 'agents.defaults.model')
  const values: Record<ManagedPath, unknown> = {
    'gateway.mode': 'local',
    'gateway.port': settings.port,
    'gateway.bind': 'loopback',
    'gateway.auth.mode': 'token',
    // Who knows it stays signed in. It may also be a reference to the place where the person keeps it.
    'gateway.auth.token': readPath(before, 'gateway.auth.token') || randomBytes(32).toString('hex'),
    [`models.providers.${PROVIDER}`]: settings.provider,
    'agents.defaults.model': {
      ...(isRecord(model) && model),
      primary: `${PROVIDER}/${settings.primaryModel.id}`,
    },
  }
  const find = (path: string): JsonSchema => {
    const found = findSchemaAtPath(schema, path.split('.'))
    if (!found) throw new OpenClawPreflightError('binary_incompatible', `\n${path}`)
    return found
  }
  let after = text
  for (const [path, needed] of Object.entries(MANAGED)) {
    for (const below of needed) find(`${path}.${below}`)
    after = change(after, path, projectSchemaSupportedValue(find(path), values[path as ManagedPath]))
  }
  await writeConfig(after)
}

/** Its key, and headers that may hold others, are there only while the gateway needs them. */
export async function removeProvider(): Promise<void> {
  const text = await readConfig()
  const place = `models.providers.${PROVIDER}`
  if (readPath(parseConfig(text), place) === undefined) return
  await writeConfig(change(text, place, undefined))
  // OpenClaw keeps copies of settings that have worked, such as "openclaw.json.last-good".
  const copies = (await fs.readdir(openClawFolder())).filter((name) => name.startsWith('openclaw.json.'))
  await Promise.all(copies.map((name) => fs.rm(openClawFolder(name), { force: true })))
}

// ---- the file -----------------------------------------------------------------------------------------------------

async function readConfig(): Promise<string> {
  try {
    return await fs.readFile(openClawConfigPath(), 'utf8')
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return ''
    throw error
  }
}

async function writeConfig(text: string): Promise<void> {
  await fs.mkdir(openClawFolder(), { recursive: true, mode: 0o700 })
  await atomicWriteFile(openClawConfigPath(), text, { mode: 0o600 })
}

function parseConfig(text: string): Record<string, unknown> {
  const errors: ParseError[] = []
  const config: unknown = text.trim() ? parse(text, errors, { allowTrailingComma: true }) : {}
  if (errors.length === 0 && isRecord(config)) return config
  throw new OpenClawPreflightError('external_config_invalid', `\n${openClawConfigPath()}: not valid JSON`)
}

const readPath = (config: unknown, path: string): unknown =>
  path.split('.').reduce((value, name) => (isRecord(value) ? value[name] : undefined), config)

/** Comments and everything else stay as they are. */
function change(text: string, path: string, value: unknown): string {
  const formattingOptions = { insertSpaces: true, tabSize: 2 }
  return applyEdits(text, modify(text, path.split('.'), value, { formattingOptions }))
}
