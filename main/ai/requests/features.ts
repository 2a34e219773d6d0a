import type { StopCondition, ToolSet } from 'ai'

import type { Assistant } from '@shared/data/assistant'
import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'

import type { HookSet } from '../core/hooks'
import type { CompressionModel, ContextSettings } from '../context/settings'
import type { AiPlugin } from '../core/plugins'
import { trackStopCondition } from '../core/stopConditions'
import { resolveToolCallLimit } from '../providers/request/limits'
import type { RequestContext } from '../tools/requestContext'
import type { ToolRegistry } from '../tools/ToolRegistry'
import type { ChatRequest } from './AiRequest'

/** All that is known of a request when its features are asked for their part. */
export interface RequestScope {
  request: ChatRequest
  provider: Provider
  model: Model
  assistant?: Assistant
  requestContext: RequestContext
  /** The application's tools, as they are made for this request. */
  registry: ToolRegistry
  contextSettings: ContextSettings
  /** Null: nothing is summarised. */
  compressionModel: CompressionModel | null
}

/** Something that takes part in some requests, with whatever it needs of plugins, hooks and stop conditions. */
export interface RequestFeature {
  name: string
  /** Absent: always. */
  shouldRun?(scope: RequestScope): boolean
  contributeModelAdapters?(scope: RequestScope): AiPlugin[]
  contributeHooks?(scope: RequestScope): HookSet | undefined
  contributeStopConditions?(scope: RequestScope): StopCondition<ToolSet>[]
}

export function collectFromFeatures(scope: RequestScope, features: readonly RequestFeature[]) {
  const running = features.filter((feature) => feature.shouldRun?.(scope) ?? true)
  return {
    modelAdapters: running.flatMap((feature) => feature.contributeModelAdapters?.(scope) ?? []),
    hookParts: running.flatMap((feature) => feature.contributeHooks?.(scope) ?? []),
    stopConditions: running.flatMap((feature) => feature.contributeStopConditions?.(scope) ?? []),
  }
}

/** No run goes on for ever. */
export const toolCallLimitFeature: RequestFeature = {
  name: 'tool-call-limit',
  contributeStopConditions: ({ assistant }) => {
    const limit = resolveToolCallLimit(assistant)
    return [trackStopCondition('tool-call-limit', ({ steps }) => steps.length >= limit)]
  },
}

/** When the user has said something meanwhile, the turn ends after its step, and the next one answers. */
export const steerYieldFeature: RequestFeature = {
  name: 'steer-yield',
  shouldRun: ({ request }) => request.hasPendingSteer !== undefined,
  contributeStopConditions: ({ request }) => [
    trackStopCondition('steer-yield', () => request.hasPendingSteer!()),
  ],
}
