import type { LanguageModelV4 } from '@ai-sdk/provider'
import { type StreamTextTransform, type ToolSet, wrapLanguageModel } from 'ai'

import { ModelResolutionError, RecursiveDepthError } from './errors'
import {
  type AiPlugin,
  type CallParams,
  createContext,
  modelIdOf,
  type PluginContext,
  PluginManager,
} from './plugins'

type Execute<Model, Result> = (
  model: Model,
  params: CallParams,
  transforms: StreamTextTransform<ToolSet>[],
) => Result | PromiseLike<Result>

type Kind = 'text' | 'image' | 'stream'

/** Runs requests to one provider through the hooks of its plugins. */
export class PluginEngine {
  private basePlugins: AiPlugin[]

  constructor(
    readonly providerId: string,
    plugins: readonly AiPlugin[] = [],
  ) {
    this.basePlugins = [...plugins]
  }

  use(plugin: AiPlugin): this {
    this.basePlugins.push(plugin)
    return this
  }

  usePlugins(plugins: readonly AiPlugin[]): this {
    this.basePlugins.push(...plugins)
    return this
  }

  removePlugin(name: string): this {
    this.basePlugins = this.basePlugins.filter((plugin) => plugin.name !== name)
    return this
  }

  getPlugins(): AiPlugin[] {
    return [...this.basePlugins]
  }

  getPluginStats() {
    return new PluginManager(this.basePlugins).getStats()
  }

  /** The model with the plugins' middlewares around it, for somebody who makes the calls himself. */
  async resolveModel(modelId: string): Promise<LanguageModelV4> {
    const context = createContext(this.providerId, modelId, {})
    const plugins = new PluginManager(this.basePlugins)
    await plugins.executeConfigureContext(context)
    const model = await this.findModel(plugins, modelId, context)
    return withMiddlewares(model as LanguageModelV4, context)
  }

  /** The plugins' changes to settings that hold for all calls of an agent. */
  async transformAgentSettings(model: LanguageModelV4, settings: CallParams): Promise<CallParams> {
    const context = createContext(this.providerId, model, settings)
    return new PluginManager(this.basePlugins).executeTransformParams(settings, context)
  }

  executeWithPlugins<Result>(
    method: string,
    params: CallParams,
    execute: Execute<LanguageModelV4, Result>,
    context?: PluginContext,
  ): Promise<Result> {
    return this.run('text', method, params, execute, context)
  }

  /** Image models take no middlewares of language models. */
  executeImageWithPlugins<Model, Result>(
    method: string,
    params: CallParams,
    execute: Execute<Model, Result>,
    context?: PluginContext,
  ): Promise<Result> {
    return this.run('image', method, params, execute, context)
  }

  executeStreamWithPlugins<Result>(
    method: string,
    params: CallParams,
    execute: Execute<LanguageModelV4, Result>,
    context?: PluginContext,
  ): Promise<Result> {
    return this.run('stream', method, params, execute, context)
  }

  private async run<Model, Result>(
    kind: Kind,
    method: string,
    params: CallParams,
    execute: Execute<Model, Result>,
    given?: PluginContext,
  ): Promise<Result> {
    const { model: requested } = params
    const context = given ?? createContext(this.providerId, requested, params)
    const plugins = new PluginManager(this.basePlugins)
    context.recursiveCall = (changes) =>
      recurse(context, () => this.run(kind, method, { ...params, ...changes }, execute, context))

    try {
      await plugins.executeConfigureContext(context)
      await plugins.executeParallel('onRequestStart', context)

      let model =
        typeof requested === 'string' ? await this.findModel(plugins, requested, context) : requested
      if (!model) throw new ModelResolutionError(modelIdOf(requested), this.providerId)
      if (kind === 'stream') context.model = model
      if (kind !== 'image') model = withMiddlewares(model as LanguageModelV4, context)

      const { model: _, ...changed } = await plugins.executeTransformParams(params, context)
      const transforms = kind === 'stream' ? plugins.collectStreamTransforms(changed, context) : []
      const answer = await execute(model as Model, changed, transforms)
      const result = await plugins.executeTransformResult(answer, context)
      await plugins.executeParallel('onRequestEnd', context, result)
      return result as Result
    } catch (error) {
      await plugins.executeParallel('onError', context, undefined, error)
      throw error
    }
  }

  private async findModel(plugins: PluginManager, modelId: string, context: PluginContext): Promise<unknown> {
    const model = await plugins.executeFirst('resolveModel', modelId, context)
    if (!model) throw new ModelResolutionError(modelId, this.providerId)
    return model
  }
}

function withMiddlewares(model: LanguageModelV4, { middlewares }: PluginContext): LanguageModelV4 {
  if (middlewares.length === 0) return model
  if (typeof model === 'string') {
    throw new Error(`Model must be resolved before applying middlewares, got string: ${String(model)}`)
  }
  return wrapLanguageModel({ model, middleware: middlewares })
}

async function recurse<Result>(context: PluginContext, run: () => Promise<Result>): Promise<Result> {
  const { recursiveDepth, isRecursiveCall, maxRecursiveDepth, requestId, recursiveCall } = context
  if (recursiveDepth >= maxRecursiveDepth) {
    throw new RecursiveDepthError(requestId, recursiveDepth, maxRecursiveDepth)
  }
  context.recursiveDepth += 1
  context.isRecursiveCall = true
  try {
    return await run()
  } finally {
    Object.assign(context, { recursiveDepth, isRecursiveCall, recursiveCall })
  }
}
