import fs from 'node:fs/promises'
import path from 'node:path'

import type { McpPackageManifest } from '@shared/data/mcp'
import { parseJSONOrText } from '@shared/utils/parseJson'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { changesWhatRuns } from '../../services/environment/takeoverVariables'

const logger = loggerService.withContext('McpPackageService')

type UserConfig = Readonly<Record<string, string>>
type Launch = McpPackageManifest['server']['mcp_config']
interface ResolvedLaunch {
  command: string
  args: string[]
  env: Record<string, string>
}

/** How the package in this folder starts here; null when it doesn't say, or says what it must not. */
export async function getResolvedMcpConfig(
  dxtPath: string,
  userConfig?: UserConfig,
): Promise<ResolvedLaunch | null> {
  const file = path.join(dxtPath, 'manifest.json')
  try {
    const manifest = JSON.parse(await fs.readFile(file, 'utf8')) as McpPackageManifest
    const lists = Object.entries(manifest.user_config ?? {}).flatMap(([name, { multiple }]) =>
      multiple ? name : [],
    )
    const launch = applyPlatformOverrides(manifest.server.mcp_config, dxtPath, userConfig, lists)
    const { command, args, env } = launch
    logger.debug('Resolved MCP config', { command, args, variables: Object.keys(env) })
    return launch
  } catch (error) {
    logger.error('Failed to resolve MCP config:', error)
    return null
  }
}

export function applyPlatformOverrides(
  { platform_overrides, ...general }: Launch,
  extractDir: string,
  given: UserConfig = {},
  /** Which of the person's answers are lists. */
  lists: readonly string[] = [],
): ResolvedLaunch {
  const { command = general.command, args = general.args, env } = platform_overrides?.[process.platform] ?? {}
  const isList = (name: string) => lists.includes(name) && Object.hasOwn(given, name)
  const userConfig = Object.fromEntries(
    Object.entries(given).map(([name, text]) => [
      name,
      isList(name) ? JSON.stringify(readLines(text)) : text,
    ]),
  )
  const substitute = (value: string) => performVariableSubstitution(value, extractDir, userConfig)
  const toArgs = (arg: string) => {
    const [, name = ''] = /^\$\{user_config\.([^}]+)\}$/.exec(arg) ?? []
    return isList(name) ? readLines(given[name]!).map(substitute) : [substitute(arg)]
  }
  return {
    command: validateCommand(substitute(command)),
    args: validateArgs(args.flatMap((arg) => (typeof arg === 'string' ? toArgs(arg) : arg))),
    env: buildResolvedEnv({ ...general.env, ...env }, extractDir, userConfig),
  }
}

/** A list is written one a line. Older versions kept it as JSON. */
function readLines(text: string): string[] {
  const lines = parseJSONOrText(text)
  return Array.isArray(lines) ? lines.map(String) : text.split('\n').flatMap((line) => line.trim() || [])
}

/** A placeholder that nothing is known for stays as it is. */
function performVariableSubstitution(value: string, extractDir: string, userConfig: UserConfig = {}): string {
  const values: Record<string, () => string> = {
    __dirname: () => extractDir,
    HOME: () => application.getPath('sys.home'),
    DESKTOP: () => application.getPath('sys.desktop'),
    DOCUMENTS: () => application.getPath('sys.documents'),
    DOWNLOADS: () => application.getPath('sys.downloads'),
    pathSeparator: () => path.sep,
    '/': () => path.sep,
  }
  return value.replace(/\$\{([^}]+)\}/g, (placeholder, name: string) => {
    const key = /^user_config\.(.+)$/.exec(name)?.[1]
    const given = key && Object.hasOwn(userConfig, key) ? userConfig[key] : undefined
    // Proposals of the package name folders by placeholders, too.
    if (key) return given === undefined ? placeholder : performVariableSubstitution(given, extractDir)
    return Object.hasOwn(values, name) ? values[name]!() : placeholder
  })
}

// ---- what a package must not ask for ----------------------------------------------------------------------------

const LEADS_UP = /(?:^|[\\/])\.\.(?:[\\/]|$)/

function validateCommand(command: unknown): string {
  if (typeof command !== 'string' || !command)
    throw new Error('Invalid command: command must be a non-empty string')
  const trimmed = command.trim()
  if (!trimmed) throw new Error('Invalid command: command cannot be empty')
  if (LEADS_UP.test(trimmed)) throw new Error(`Invalid command: path traversal detected in "${trimmed}"`)
  if (trimmed.includes('\0')) throw new Error('Invalid command: null byte detected')
  return trimmed
}

export function validateArgs(args: unknown): string[] {
  if (!Array.isArray(args)) throw new Error('Invalid args: must be an array')
  for (const [index, arg] of args.entries()) {
    if (typeof arg !== 'string') throw new Error(`Invalid args: argument at index ${index} must be a string`)
    if (arg.includes('\0')) throw new Error(`Invalid args: null byte detected in argument at index ${index}`)
    if (/[\\/]/.test(arg) && LEADS_UP.test(arg))
      throw new Error(`Invalid args: path traversal detected in argument at index ${index}`)
  }
  return args as string[]
}

export function buildResolvedEnv(
  env: Readonly<Record<string, string>>,
  extractDir: string,
  userConfig?: UserConfig,
): Record<string, string> {
  const refuse = (reason: string) => new Error(`Invalid MCP package env: ${reason}`)
  const resolved = Object.entries(env).map(([name, value]) => {
    if (name.includes('\0')) throw refuse('null byte detected in environment variable name')
    if (changesWhatRuns(name)) throw refuse(`environment variable "${name}" is not allowed`)
    const text = performVariableSubstitution(String(value), extractDir, userConfig)
    if (text.includes('\0')) throw refuse(`null byte detected in value of environment variable "${name}"`)
    return [name, text]
  })
  return Object.fromEntries(resolved)
}
