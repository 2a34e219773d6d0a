import type { ToolSet } from 'ai'

import type { Assistant } from '@shared/data/assistant'
import {
  type EndpointType,
  isFunctionCallingModel,
  type Model,
  type ThinkingOption,
} from '@shared/data/model'
import {
  NO_WEB_TOOL_ROUTES,
  type Provider,
  resolveWebToolRoutes,
  type WebToolRoutes,
} from '@shared/data/provider'

import { application } from '../../core/application'
import { resolveConfiguredPaintingModel } from '../images/generateImageTool'
import { findMcpTools } from '../tools/mcpTools'
import { FS_READ_TOOL_NAME } from '../tools/builtin/fsRead'
import { applyDeferExposition } from '../tools/exposure/applyDeferExposition'
import { registry, type ToolEntry, ToolRegistry } from '../tools/ToolRegistry'
import type { AiRequest } from './AiRequest'
import type { RequestToolSignals } from './toolSignals'

/** Which tools a request gets, and who searches the web for it. */

interface ResolvedTools {
  tools?: ToolSet
  /** Tools that the model has to look for. */
  deferredEntries: ToolEntry[]
  /** A tool among them gives sources to cite. */
  hasCitableTools: boolean
  /** The application's tools of this request, as they are made for it. */
  registry: ToolRegistry
}

/** Whether outputs of tools were put aside for their size, in the conversation so far, or may be in this request. */
type PersistedOutputs = 'none' | 'possible' | 'present'

const CITABLE_BUILTIN_TOOL_NAMES: ReadonlySet<string> = new Set(['kb_search', 'web_search', 'web_fetch'])

export async function resolveTools({
  request,
  assistant,
  model,
  hasFileAttachments,
  knowledgeBaseIds,
  webToolRoutes = NO_WEB_TOOL_ROUTES,
  signals,
  persistedOutputs = 'none',
}: {
  request: AiRequest
  assistant?: Assistant
  model: Model
  hasFileAttachments: boolean
  knowledgeBaseIds: readonly string[]
  webToolRoutes?: WebToolRoutes
  signals: RequestToolSignals
  persistedOutputs?: PersistedOutputs
}): Promise<ResolvedTools> {
  const { mcpToolIds } = signals
  if (mcpToolIds.size > 0)
    await findMcpTools()?.syncMcpToolsToRegistry(registry, { selectedToolIds: mcpToolIds })
  const given = request.callOverrides?.tools ?? {}
  const selected = isFunctionCallingModel(model)
    ? registry.selectActive({
        assistant,
        paintingModel: resolveConfiguredPaintingModel(),
        hasFileAttachments,
        knowledgeBaseIds,
        webToolRoutes,
        mayReadPersistedOutputs: persistedOutputs !== 'none',
        ...signals,
      })
    : []
  const others = selected.filter(({ name }) => name !== FS_READ_TOOL_NAME)
  const hasOtherTools = others.length + Object.keys(given).length > 0
  const active = persistedOutputs === 'present' || hasOtherTools ? selected : others

  const all: ToolSet = { ...Object.fromEntries(active.map(({ name, tool }) => [name, tool])), ...given }
  const own = active.filter(({ name }) => !Object.hasOwn(given, name))
  const requestRegistry = new ToolRegistry(own)
  const { tools, deferredEntries } = await applyDeferExposition(all, requestRegistry, model.contextWindow)
  return {
    ...(tools && Object.keys(tools).length > 0 && { tools }),
    deferredEntries,
    hasCitableTools: own.some(({ name }) => CITABLE_BUILTIN_TOOL_NAMES.has(name)),
    registry: requestRegistry,
  }
}

export async function resolveRequestWebToolRoutes(
  model: Model,
  provider: Provider,
  assistant: Assistant | undefined,
  request: { endpointType?: EndpointType; hasFunctionToolSignals: boolean; reasoningEffort?: ThinkingOption },
): Promise<WebToolRoutes> {
  if (!assistant) return NO_WEB_TOOL_ROUTES
  const webSearchEnabled = assistant.settings.enableWebSearch === true
  const isReady = async (name: string) => webSearchEnabled && registry.isReady(name)
  const [clientSearchAvailable, clientFetchAvailable] = await Promise.all([
    isReady('web_search'),
    isReady('web_fetch'),
  ])
  return resolveWebToolRoutes(model, provider, {
    webSearchEnabled,
    clientSearchAvailable,
    clientFetchAvailable,
    clientToolsPreferred: application.get('PreferenceService').get('chat.web_search.client_tools_preferred'),
    ...request,
  })
}
