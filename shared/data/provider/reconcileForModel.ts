import type { Model } from '../model/model'
import { deriveThinkingOptions, nearestThinkingOption } from '../model/reasoningEffort'
import type { ThinkingOption } from '../model/reasoning'
import type { Provider } from './provider'
import { resolveWebToolRoutes } from './webToolRoutes'

/** Changes to an assistant's settings when it gets another model; undefined when they fit. */

export function reconcileReasoningEffortForModel(
  model: Model,
  currentEffort?: ThinkingOption,
): { reasoning_effort: ThinkingOption } | undefined {
  if (!currentEffort || currentEffort === 'default') return undefined
  const options = deriveThinkingOptions(model) ?? ['default']
  if (options.includes(currentEffort)) return undefined
  return { reasoning_effort: nearestThinkingOption(currentEffort, options) ?? 'default' }
}

export function reconcileWebSearchForModel(
  model: Model,
  settings: { enableWebSearch?: boolean },
  provider?: Provider,
): { enableWebSearch: false } | undefined {
  if (!settings.enableWebSearch) return undefined
  // Assumes that a search service is set up, since that may change any day; what the model supports doesn't.
  const routes = findWebToolRoutes(model, provider, true)
  return routes.webSearch === 'none' && routes.webFetch === 'none' ? { enableWebSearch: false } : undefined
}

/** Whether a model can search the web: through its provider, or through the search service that the user has set up. */
export const hasWebSearch = (model: Model, provider: Provider | undefined, hasService: boolean): boolean =>
  findWebToolRoutes(model, provider, hasService).webSearch !== 'none'

const findWebToolRoutes = (model: Model, provider: Provider | undefined, hasService: boolean) =>
  resolveWebToolRoutes(model, provider, {
    webSearchEnabled: true,
    clientSearchAvailable: hasService,
    clientFetchAvailable: true,
    clientToolsPreferred: false,
    hasFunctionToolSignals: false,
  })
