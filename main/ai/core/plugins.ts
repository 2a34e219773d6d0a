import type { LanguageModelV4, LanguageModelV4Middleware } from '@ai-sdk/provider'
import type { StreamTextTransform, ToolSet } from 'ai'

type Eventually<Value> = Value | PromiseLike<Value>

/** The settings of a call as the SDK takes them; plugins read and write the ones they know. */
export type CallParams = Record<string, unknown>

/** A small change to a request, such as a correction for one family of models. */
export interface AiPlugin {
  /** Plugins are removed by it. */
  name: string
  /** "pre" runs before the plugins without it, "post" after them. */
  enforce?: 'pre' | 'post'
  /** The first one that answers decides. */
  resolveModel?(modelId: string, context: PluginContext): unknown
  /** The place to add middlewares to `context.middlewares`. */
  configureContext?(context: PluginContext): Eventually<void>
  /** What it returns lies over the parameters. */
  transformParams?(params: CallParams, context: PluginContext): Eventually<CallParams | void>
  transformResult?(result: unknown, context: PluginContext): unknown
  onRequestStart?(context: PluginContext): Eventually<void>
  onRequestEnd?(context: PluginContext, result: unknown): Eventually<void>
  onError?(error: unknown, context: PluginContext): Eventually<void>
  transformStream?(params: CallParams, context: PluginContext): StreamTextTransform<ToolSet>
}

/** What the plugins of one request share. */
export interface PluginContext {
  /** An id of the extension registry. */
  providerId: string
  model: string | LanguageModelV4 | unknown
  originalParams: CallParams
  metadata: Map<string, unknown>
  extensions: Map<string, unknown>
  startTime: number
  requestId: string
  isRecursiveCall: boolean
  recursiveDepth: number
  maxRecursiveDepth: number
  /** The first one sees the call first. */
  middlewares: LanguageModelV4Middleware[]
  /** Runs the request again with some other parameters. */
  recursiveCall(params: CallParams): Promise<unknown>
}

export const definePlugin = (plugin: AiPlugin): AiPlugin => plugin

const MAX_RECURSIVE_DEPTH = 10

export function createContext(providerId: string, model: unknown, originalParams: CallParams): PluginContext {
  const startTime = Date.now()
  const random = Math.random().toString(36).slice(2)
  return {
    providerId,
    model,
    originalParams,
    metadata: new Map(),
    extensions: new Map(),
    startTime,
    requestId: [providerId, modelIdOf(model), startTime, random].join('-'),
    isRecursiveCall: false,
    recursiveDepth: 0,
    maxRecursiveDepth: MAX_RECURSIVE_DEPTH,
    middlewares: [],
    recursiveCall: async () => undefined,
  }
}

export const modelIdOf = (model: unknown): string =>
  typeof model === 'string' ? model : ((model as { modelId?: string } | undefined)?.modelId ?? '')

const ORDER = { pre: 0, normal: 1, post: 2 }
const groupOf = (plugin: AiPlugin) => plugin.enforce ?? 'normal'

const COUNTED_HOOKS = [
  'resolveModel',
  'transformParams',
  'transformResult',
  'onRequestStart',
  'onRequestEnd',
  'onError',
  'transformStream',
] as const

/** Keeps plugins in their order and runs one hook over all of them. */
export class PluginManager {
  private plugins: AiPlugin[] = []

  constructor(plugins: readonly AiPlugin[] = []) {
    this.plugins = inOrder(plugins)
  }

  use(plugin: AiPlugin): this {
    this.plugins = inOrder([...this.plugins, plugin])
    return this
  }

  remove(name: string): this {
    this.plugins = this.plugins.filter((plugin) => plugin.name !== name)
    return this
  }

  getPlugins(): AiPlugin[] {
    return [...this.plugins]
  }

  getStats() {
    const count = (test: (plugin: AiPlugin) => unknown) => this.plugins.filter(test).length
    return {
      total: this.plugins.length,
      pre: count((plugin) => groupOf(plugin) === 'pre'),
      normal: count((plugin) => groupOf(plugin) === 'normal'),
      post: count((plugin) => groupOf(plugin) === 'post'),
      hooks: Object.fromEntries(COUNTED_HOOKS.map((hook) => [hook, count((plugin) => plugin[hook])])),
    }
  }

  async executeFirst(hook: 'resolveModel', modelId: string, context: PluginContext): Promise<unknown> {
    for (const plugin of this.plugins) {
      const answer = await plugin[hook]?.(modelId, context)
      if (answer !== undefined && answer !== null) return answer
    }
    return undefined
  }

  async executeTransformParams(params: CallParams, context: PluginContext): Promise<CallParams> {
    let current = params
    for (const plugin of this.plugins) {
      const changed = await plugin.transformParams?.(current, context)
      if (changed) current = { ...current, ...changed }
    }
    return current
  }

  async executeTransformResult(result: unknown, context: PluginContext): Promise<unknown> {
    let current = result
    for (const plugin of this.plugins) {
      if (plugin.transformResult) current = await plugin.transformResult(current, context)
    }
    return current
  }

  async executeConfigureContext(context: PluginContext): Promise<void> {
    for (const plugin of this.plugins) await plugin.configureContext?.(context)
  }

  /** All plugins at once; the first failure fails the call. */
  async executeParallel(
    hook: 'onRequestStart' | 'onRequestEnd' | 'onError',
    context: PluginContext,
    result?: unknown,
    error?: unknown,
  ): Promise<void> {
    await Promise.all(
      this.plugins.map(async (plugin) => {
        if (hook === 'onRequestStart') return plugin.onRequestStart?.(context)
        if (hook === 'onRequestEnd')
          return result === undefined ? undefined : plugin.onRequestEnd?.(context, result)
        return error === undefined ? undefined : plugin.onError?.(error, context)
      }),
    )
  }

  collectStreamTransforms(params: CallParams, context: PluginContext): StreamTextTransform<ToolSet>[] {
    return this.plugins.flatMap((plugin) => plugin.transformStream?.(params, context) ?? [])
  }
}

/** Within a group the order in which they came stays. */
const inOrder = (plugins: readonly AiPlugin[]): AiPlugin[] =>
  plugins.toSorted((a, b) => ORDER[groupOf(a)] - ORDER[groupOf(b)])
