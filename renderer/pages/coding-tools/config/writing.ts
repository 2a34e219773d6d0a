import {
  getRawModelId,
  isUniqueModelId,
  type Model,
  parseUniqueModelId,
  resolveInputWindow,
  type UniqueModelId,
} from '@shared/data/model'
import type { CodeCli } from '@shared/data/preference'
import { type ApiKeyEntry, isOllamaProvider, isZentriAIProvider, type Provider } from '@shared/data/provider'
import type { CliConfigFile } from '@shared/ipc/codingTools'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { CLI_TOOL_NAMES } from '../toolNames'
import { providerBaseUrls } from './addresses'
import { checkFiles, clearFiles, connectFiles } from './changeFiles'
import {
  CLAUDE_MODEL_ROLES,
  type ConfigBlob,
  hasClaudeDetailedModels,
  readRole,
  sanitizeConfigBlob,
} from './options'
import { type Aim, CLI_CONFIG_ADAPTERS, type CliConnection, findAim } from './tools'

const logger = loggerService.withContext('CliConfigWriting')

/** The local gateway as a provider, with its key. */
export interface GatewayWriteContext {
  provider: Provider
  apiKey: string
}

interface ApplyContext {
  modelId: UniqueModelId
  /** False: the tool gets a model for each kind of work. */
  writePrimaryModel: boolean
}

type ModelsById = ReadonlyMap<UniqueModelId, Model>

// ---- models by the names that tools use --------------------------------------------------------------------------

/** The gateway serves the models of all providers, and asks whose one is meant. */
const toGatewayModelName = (model: Model): string => `${model.providerId}:${getRawModelId(model)}`

export const toToolModelName = (model: Model, isGateway: boolean): string =>
  isGateway ? toGatewayModelName(model) : getRawModelId(model)

/** The first of the models for each kind of work. It decides, also when nobody has it. */
export function getClaudeContextModelId(
  providerId: string,
  blob: ConfigBlob,
  gatewayModels?: ModelsById,
): UniqueModelId | undefined {
  const name = CLAUDE_MODEL_ROLES.map((role) => readRole(blob, role)).find(Boolean)
  if (!name) return undefined
  if (gatewayModels)
    return [...gatewayModels.values()].find((model) => toGatewayModelName(model) === name)?.id
  const id = `${providerId}::${name}`
  return isUniqueModelId(id) ? id : undefined
}

/** Nothing while no model is chosen. */
export function resolveCliConfigApplyContext(
  cliTool: CodeCli,
  providerId: string,
  { modelId, config }: { modelId: string | null; config: ConfigBlob },
  gatewayModels?: ModelsById,
): ApplyContext | null {
  const blob = sanitizeConfigBlob(cliTool, config)
  if (cliTool === 'claude-code' && hasClaudeDetailedModels(blob)) {
    const roleModelId = getClaudeContextModelId(providerId, blob, gatewayModels)
    if (roleModelId) return { modelId: roleModelId, writePrimaryModel: false }
  }
  return isUniqueModelId(modelId) ? { modelId, writePrimaryModel: true } : null
}

// ---- the way to a model --------------------------------------------------------------------------------------------

interface Choice {
  cliTool: CodeCli
  modelId: UniqueModelId
  configBlob: ConfigBlob
  writePrimaryModel: boolean
  gateway?: GatewayWriteContext
}

/** Servers on one's own computer take any, but the tools want one. */
const PLACEHOLDER_KEY = 'local'

export async function resolveContext(choice: Choice): Promise<Aim> {
  const { cliTool, modelId, writePrimaryModel, gateway } = choice
  const { providerId, modelId: ownId } = parseUniqueModelId(modelId)
  const readingRecord = readModel(modelId)
  if (gateway) {
    if (providerId.includes(':'))
      throw new Error(
        `Provider id "${providerId}" contains ":" and cannot be addressed through the API gateway`,
      )
    if (isZentriAIProvider({ id: providerId }))
      throw new Error('ZentriAI managed default model is not available through the API gateway')
    const record = await readingRecord
    const model = record ? toGatewayModelName(record) : `${providerId}:${ownId}`
    return findAim(cliTool, {
      ...gateway,
      model,
      modelLabel: record?.name || ownId,
      record,
      contextWindow: await readContextWindow(choice, record),
      writePrimaryModel,
    })
  }
  const [provider, keys, record] = await Promise.all([
    dataApiService.get('/providers/:providerId', { params: { providerId } }),
    readProviderApiKeys(providerId),
    readingRecord,
  ])
  const needsNoKey = provider.authOptional || isOllamaProvider(provider)
  const apiKey =
    keys.find(({ isEnabled, key }) => isEnabled && key)?.key ?? (needsNoKey ? PLACEHOLDER_KEY : '')
  const model = record ? getRawModelId(record) : ownId
  return findAim(cliTool, {
    provider,
    apiKey,
    model,
    modelLabel: record?.name || model,
    record,
    contextWindow: await readContextWindow(choice, record),
    writePrimaryModel,
  })
}

async function readModel(uniqueModelId: UniqueModelId): Promise<Model | undefined> {
  try {
    return await dataApiService.get('/models/:uniqueModelId*', { params: { uniqueModelId } })
  } catch (error) {
    logger.warn(`Failed to load model record for ${uniqueModelId}`, error)
    return undefined
  }
}

/** With a model for each kind of work, that of the smallest. */
async function readContextWindow(
  { modelId, configBlob, writePrimaryModel, gateway }: Choice,
  record: Model | undefined,
): Promise<number | undefined> {
  if (writePrimaryModel) return record && resolveInputWindow(record)
  const { providerId } = parseUniqueModelId(modelId)
  const names = CLAUDE_MODEL_ROLES.map((role) => readRole(configBlob, role))
  const models = await dataApiService.get('/models', { query: gateway ? {} : { providerId } })
  const sizes = models
    .filter((model) => names.includes(toToolModelName(model, gateway !== undefined)))
    .flatMap((model) => resolveInputWindow(model) ?? [])
  return sizes.length > 0 ? Math.min(...sizes) : undefined
}

export const readProviderApiKeys = async (providerId: string): Promise<ApiKeyEntry[]> =>
  (await dataApiService.get('/providers/:providerId/api-keys', { params: { providerId } })).keys

function assertCredentials(cliTool: CodeCli, { apiKey, endpoint }: Aim): void {
  const name = CLI_TOOL_NAMES[cliTool]
  if (!apiKey) throw new Error(`${name} config is missing the API key`)
  if (!endpoint.baseUrl) throw new Error(`${name} config is missing the endpoint base URL`)
}

/** The files as they would be written, from those given. */
export async function buildConfigFiles(
  choice: Choice,
  files: readonly CliConfigFile[],
): Promise<CliConfigFile[]> {
  const aim = await resolveContext(choice)
  assertCredentials(choice.cliTool, aim)
  return connectFiles(choice.cliTool, files, aim, sanitizeConfigBlob(choice.cliTool, choice.configBlob))
}

// ---- the person's files ----------------------------------------------------------------------------------------------

export const readCliConfigFiles = async (cliTool: CodeCli): Promise<CliConfigFile[]> =>
  (await ipcApi.request('code_cli.read_config', { cliTool })).files

/** Points the tool at the model. */
export async function writeCliConfigDraft(choice: Choice): Promise<void> {
  const aim = await resolveContext(choice)
  assertCredentials(choice.cliTool, aim)
  const blob = sanitizeConfigBlob(choice.cliTool, choice.configBlob)
  await rewrite(choice.cliTool, true, (files) => connectFiles(choice.cliTool, files, aim, blob))
}

/** What the person has written into the files themselves. */
export async function writeEditedFiles(
  cliTool: CodeCli,
  edited: readonly CliConfigFile[],
  basedOn: readonly CliConfigFile[],
): Promise<void> {
  checkFiles(edited)
  const written = await send(cliTool, true, basedOn, edited)
  if (!written.success) throw new Error(written.message)
}

/** The tool goes its own way again, with what stood in its files before us. */
export const clearCliConfig = ({ cliTool }: { cliTool: CodeCli }): Promise<void> =>
  rewrite(cliTool, false, (files) => clearFiles(cliTool, files))

/** The same with the options that the person has chosen for it. */
export function writeOwnLoginCliConfigDraft(choice: {
  cliTool: CodeCli
  configBlob: ConfigBlob
}): Promise<void> {
  const blob = sanitizeConfigBlob(choice.cliTool, choice.configBlob)
  const hasOptions = Object.keys(blob).length > 0
  return rewrite(choice.cliTool, hasOptions, (files) => clearFiles(choice.cliTool, files, blob))
}

const ATTEMPTS = 3

/** The tools write these files, too: what has changed since it was read is read again. */
async function rewrite(
  cliTool: CodeCli,
  isManaged: boolean,
  change: (files: CliConfigFile[]) => CliConfigFile[],
): Promise<void> {
  if (!CLI_CONFIG_ADAPTERS[cliTool]) return
  for (let attempt = 1; ; attempt++) {
    const files = await readCliConfigFiles(cliTool)
    const written = await send(cliTool, isManaged, files, change(files))
    if (written.success) return
    if (written.reason !== 'changed' || attempt === ATTEMPTS) throw new Error(written.message)
  }
}

function send(
  cliTool: CodeCli,
  isManaged: boolean,
  before: readonly CliConfigFile[],
  after: readonly CliConfigFile[],
) {
  const files = after.flatMap(({ target, content }) => {
    const basedOn = before.find((file) => file.target === target)?.content ?? null
    return content === basedOn ? [] : [{ target, content, basedOn }]
  })
  return ipcApi.request('code_cli.write_config', { cliTool, isManaged, files })
}

// ---- whose model the files name ------------------------------------------------------------------------------------

/** Whether this is what we would have written for the provider. */
export function cliConfigConnectionMatchesProvider(
  cliTool: CodeCli,
  connection: CliConnection | null,
  provider: Provider,
  keys: readonly Pick<ApiKeyEntry, 'key' | 'isEnabled'>[] | undefined,
  expectedModel?: string,
): boolean {
  if (!connection) return true
  const { baseUrl, apiKey, model } = connection
  if (!baseUrl || !providerBaseUrls(provider, cliTool).includes(baseUrl.replace(/\/+$/, ''))) return false
  if (expectedModel && expectedModel !== model) return false
  if (!apiKey || !keys) return true
  const enabled = keys.filter(({ isEnabled }) => isEnabled)
  return enabled.length === 0 || enabled.some(({ key }) => key === apiKey)
}
