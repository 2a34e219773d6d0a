import type { Model } from '../model/model'
import { deriveThinkingOptions, nearestThinkingOption } from '../model/reasoningEffort'
import type { ThinkingOption } from '../model/reasoning'
import type { Provider } from './provider'
import { resolveWebToolRoutes } from './webToolRoutes'

/** What an assistant's settings must change when it gets another model; nothing when they fit. */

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
  // Whether a search service is set up may change any day; whether the model can use one doesn't.
  const routes = findWebToolRoutes(model, provider, true)
  return routes.webSearch === 'none' && routes.webFetch === 'none' ? { enableWebSearch: false } : undefined
}

/** Whether anybody searches for the model: its own provider, or the search service that the user has set up. */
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
