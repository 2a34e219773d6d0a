import type { LanguageModelV4, ProviderV4 } from '@ai-sdk/provider'
import type { ToolSet } from 'ai'

import type { ProviderSettings } from '../providerSettings'

/**
 * A provider's own search or page reading: given the user's wishes for that provider, what a request must carry.
 * The provider instance only describes the tool, it sends nothing.
 */
export interface ToolFactories<Provider extends ProviderV4 = ProviderV4> {
  'web-search'?(provider: Provider): ToolBuilder
  'url-context'?(provider: Provider): ToolBuilder
}
export type ToolFactory = (provider: ProviderV4) => ToolBuilder
type ToolBuilder = (config: Record<string, unknown>) => ToolPatch
interface ToolPatch {
  tools?: ToolSet
  providerOptions?: Record<string, Record<string, unknown>>
}

/** The SDK types a tool by its own input, which no set of tools takes. */
export const withTools = (tools: Record<string, object>): ToolPatch => ({ tools: tools as ToolSet })

/** A mode of an extension, reached under "<name>-<suffix>". */
export interface ProviderVariant<Provider extends ProviderV4 = ProviderV4> {
  suffix: string
  /** The model to use, when it isn't the provider's usual one. */
  resolveModel?(provider: Provider, modelId: string): LanguageModelV4
  toolFactories?: ToolFactories<Provider>
}

export interface ProviderExtensionConfig<Provider extends ProviderV4 = ProviderV4> {
  name: string
  aliases?: readonly string[]
  variants?: readonly ProviderVariant<Provider>[]
  toolFactories?: ToolFactories<Provider>
  /** Loads the SDK's module too: the first call pays for it, not the start of the application. */
  create(settings: ProviderSettings, variant: string | undefined): Promise<Provider>
}

const CACHE_SIZE = 32

/** Everything that makes callable models of one kind of provider. */
export class ProviderExtension<Provider extends ProviderV4 = ProviderV4> {
  /** Least recently used first. */
  private readonly providers = new Map<string, Promise<Provider>>()

  constructor(readonly config: ProviderExtensionConfig<Provider>) {}

  /** Equal settings share a provider. Without settings, one that is there already will do. */
  async createProvider(settings?: ProviderSettings, variant?: string): Promise<Provider> {
    const cached = settings ? undefined : this.getCachedProvider(variant)
    if (cached) return cached
    const key = cacheKey(settings ?? {}, variant)
    const provider = this.providers.get(key) ?? this.config.create(settings ?? {}, variant)
    this.providers.delete(key)
    this.providers.set(key, provider)
    if (this.providers.size > CACHE_SIZE) this.providers.delete(this.providers.keys().next().value!)
    try {
      return await provider
    } catch (error) {
      this.providers.delete(key)
      throw error
    }
  }

  /** The one used last, of the given variant or of the extension itself. */
  getCachedProvider(variant?: string): Promise<Provider> | undefined {
    const prefix = keyPrefix(variant)
    return [...this.providers].findLast(([key]) => key.startsWith(prefix))?.[1]
  }

  getVariant(suffix: string): ProviderVariant<Provider> | undefined {
    return this.config.variants?.find((variant) => variant.suffix === suffix)
  }

  getProviderIds(): string[] {
    const { name, aliases = [], variants = [] } = this.config
    return [name, ...aliases, ...variants.map(({ suffix }) => `${name}-${suffix}`)]
  }

  clearCache(): void {
    this.providers.clear()
  }
}

const keyPrefix = (variant = '') => `${variant}:`

/**
 * Functions count by identity: two topics may trace their requests through functions that look alike, and one
 * must not get the other's.
 */
const cacheKey = (settings: ProviderSettings, variant: string | undefined) =>
  keyPrefix(variant) +
  JSON.stringify(settings, (_name, value: unknown) =>
    typeof value === 'function' ? identityOf(value) : value,
  )

const identities = new WeakMap<object, string>()
let lastIdentity = 0
function identityOf(value: object): string {
  const known = identities.get(value)
  if (known) return known
  const identity = `function ${(lastIdentity += 1)}`
  identities.set(value, identity)
  return identity
}
