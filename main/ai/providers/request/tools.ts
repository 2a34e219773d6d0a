import type { ToolSet } from 'ai'

import type { Assistant } from '@shared/data/assistant'
import type { EndpointType, Model, ThinkingOption } from '@shared/data/model'
import {
  NO_WEB_TOOL_ROUTES,
  type Provider,
  resolveWebToolRoutes,
  type WebToolRoutes,
} from '@shared/data/provider'

import { application } from '../../../services/core/application'
import type { AiRequest } from '../../requests/AiRequest'
import { type RequestToolSignals, resolveRequestToolSignals } from '../../requests/toolSignals'
import { registry, type ToolEntry } from '../../tools/ToolRegistry'

/** Which tools a model is offered for one request. */
export interface ResolvedTools {
  /** Absent when there are none: some services refuse an empty set. */
  tools?: ToolSet
  /** What the model has to look for before it can use it. */
  deferredEntries: ToolEntry[]
  /** The answer may name its sources. */
  hasCitableTools: boolean
  mcpToolIds: ReadonlySet<string>
}

const CITABLE_BUILTIN_TOOL_NAMES: ReadonlySet<string> = new Set([
  'web_search',
  'web_fetch',
  'kb_search',
  'kb_read',
])

export async function resolveTools({
  request,
  assistant,
  hasFileAttachments,
  knowledgeBaseIds,
  webToolRoutes = NO_WEB_TOOL_ROUTES,
  signals = resolveRequestToolSignals(request),
}: {
  request: AiRequest
  assistant?: Assistant
  model: Model
  hasFileAttachments: boolean
  knowledgeBaseIds: readonly string[]
  webToolRoutes?: WebToolRoutes
  signals?: RequestToolSignals
}): Promise<ResolvedTools> {
  const active = registry.selectActive({
    assistant,
    hasFileAttachments,
    knowledgeBaseIds,
    webToolRoutes,
    ...signals,
  })
  const ofCaller = request.callOverrides?.tools ?? {}
  const tools: ToolSet = {
    ...Object.fromEntries(active.map((entry) => [entry.name, entry.tool])),
    ...ofCaller,
  }
  return {
    ...(Object.keys(tools).length > 0 && { tools }),
    deferredEntries: [],
    hasCitableTools: active.some(
      ({ name }) => CITABLE_BUILTIN_TOOL_NAMES.has(name) && !Object.hasOwn(ofCaller, name),
    ),
    mcpToolIds: signals.mcpToolIds,
  }
}

/** Who searches the web for a request. One switch of the assistant stands for all ways to do it. */
export async function resolveRequestWebToolRoutes(
  model: Model,
  provider: Provider,
  assistant: Pick<Assistant, 'settings'> | undefined,
  request: {
    endpointType?: EndpointType
    hasFunctionToolSignals: boolean
    reasoningEffort?: ThinkingOption
  },
): Promise<WebToolRoutes> {
  if (!assistant) return NO_WEB_TOOL_ROUTES
  return resolveWebToolRoutes(model, provider, {
    ...request,
    webSearchEnabled: assistant.settings.enableWebSearch === true,
    clientSearchAvailable: false,
    clientFetchAvailable: false,
    clientToolsPreferred: application.get('PreferenceService').get('chat.web_search.client_tools_preferred'),
  })
}
