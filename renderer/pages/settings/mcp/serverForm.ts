import type { CreateMcpServer, McpServerRecord, McpServerType } from '@shared/data/mcp'

import { completeAddress } from '@renderer/services/webAddress'

import { typeOf } from './servers'

/** What the form holds: lists and maps as texts that people can type. */
export interface McpServerFormValues {
  name: string
  description: string
  serverType: McpServerType
  baseUrl: string
  command: string
  registryUrl: string
  longRunning: boolean
  timeout?: number
  /** One a line, as are `env` and `headers`. */
  args: string
  env: string
  headers: string
  provider: string
  providerUrl: string
  logoUrl: string
  /** With commas between them. */
  tags: string
}

export function toMcpFormDefaultValues(server: Partial<McpServerRecord>): McpServerFormValues {
  return {
    name: server.name ?? '',
    description: server.description ?? '',
    serverType: typeOf(server as McpServerRecord),
    baseUrl: server.baseUrl ?? '',
    command: server.command ?? '',
    registryUrl: server.registryUrl ?? '',
    longRunning: server.longRunning ?? false,
    timeout: server.timeout,
    args: (server.args ?? []).join('\n'),
    env: toLines(server.env),
    headers: toLines(server.headers),
    provider: server.provider ?? '',
    providerUrl: server.providerUrl ?? '',
    logoUrl: server.logoUrl ?? '',
    tags: (server.tags ?? []).join(', '),
  }
}

/**
 * Only the fields that somebody has edited: an argument that is empty or has several lines would not survive the way
 * through a text.
 */
export function toMcpServerFields(
  values: McpServerFormValues,
  isEdited: (field: keyof McpServerFormValues) => boolean,
): Partial<CreateMcpServer> {
  const fields: { [Field in keyof McpServerFormValues]: () => Partial<CreateMcpServer> } = {
    name: () => ({ name: values.name.trim() }),
    description: () => ({ description: values.description }),
    serverType: () => ({ type: values.serverType }),
    baseUrl: () => ({ baseUrl: completeAddress(values.baseUrl.trim()) }),
    command: () => ({ command: values.command.trim() }),
    registryUrl: () => ({ registryUrl: values.registryUrl.trim() }),
    longRunning: () => ({ longRunning: values.longRunning }),
    // An emptied field keeps the time-out that there is.
    timeout: () => (values.timeout ? { timeout: values.timeout } : {}),
    args: () => ({ args: values.args.split('\n').filter((line) => line.trim()) }),
    env: () => ({ env: parseKeyValues(values.env) }),
    headers: () => ({ headers: parseKeyValues(values.headers, HEADER_SEPARATOR) }),
    provider: () => ({ provider: values.provider }),
    providerUrl: () => ({ providerUrl: values.providerUrl }),
    logoUrl: () => ({ logoUrl: values.logoUrl }),
    tags: () => ({ tags: values.tags.split(/[,，]/).flatMap((tag) => tag.trim() || []) }),
  }
  const edited = Object.entries(fields).filter(([field]) => isEdited(field as keyof McpServerFormValues))
  return Object.assign({}, ...edited.map(([, read]) => read())) as Partial<CreateMcpServer>
}

const START_FIELDS = [
  'serverType',
  'baseUrl',
  'command',
  'registryUrl',
  'args',
  'env',
  'headers',
] as const satisfies (keyof McpServerFormValues)[]

/** Those say which program runs or which address is asked: half typed, they must never be stored. */
export const isStartField = (field: string): field is (typeof START_FIELDS)[number] =>
  START_FIELDS.some((other) => other === field)

/** "npx -y some-server", as instructions have it: the program, and its arguments one a line. A path may have blanks. */
export function splitCommand(text: string): { command: string; args: string } | undefined {
  const [command, ...args] = text.match(/"[^"]*"|'[^']*'|\S+/g) ?? []
  if (!command || args.length === 0 || /[\\/"']/.test(command)) return undefined
  return { command, args: args.map((arg) => arg.replace(/^(["'])(.*)\1$/, '$2')).join('\n') }
}

const toLines = (map: Readonly<Record<string, string>> = {}) =>
  Object.entries(map)
    .map(([key, value]) => `${key}=${value}`)
    .join('\n')

/** Headers are often copied with a colon. */
export const HEADER_SEPARATOR = /[=:]/

/** What stands above the first name belongs to nothing, and would be lost. */
export function beginsWithName(text: string, separator = /=/): boolean {
  const [first = ''] = text.trimStart().split('\n')
  return first === '' || first.search(separator) > 0
}

/** A line without a name goes on with the value above it, as in a private key. */
export function parseKeyValues(text: string, separator = /=/): Record<string, string> {
  const entries: [string, string][] = []
  for (const line of text.split('\n')) {
    const place = line.search(separator)
    const key = line.slice(0, Math.max(place, 0)).trim()
    if (key) entries.push([key, line.slice(place + 1).trim()])
    else if (line.trim() && entries.length > 0) entries.at(-1)![1] += `\n${line}`
  }
  return Object.fromEntries(entries)
}
