import type { ProviderV4 } from '@ai-sdk/provider'
import type { ServerToolKind } from '@shared/data/provider'
import { toError } from '@shared/utils/errorMessage'

import type { ProviderSettings } from '../providerSettings'
import type { ProviderExtension, ProviderVariant, ToolFactory } from './ProviderExtension'

/**
 * Knows every kind of provider the SDK can speak to. Its ids ("openai", "openai-chat", "google-vertex" …) name
 * extensions and their variants; they aren't the ids of the providers that people configure.
 */
export class ExtensionRegistry {
  private readonly extensions = new Map<string, ProviderExtension>()
  /** Alias or variant id → name. */
  private readonly aliasMap = new Map<string, string>()

  /** The first extension of a name stays. */
  register(extension: ProviderExtension): this {
    const { name, aliases = [], variants = [] } = extension.config
    if (this.extensions.has(name)) return this
    this.extensions.set(name, extension)
    for (const alias of aliases) this.claim(alias, name, 'alias')
    for (const { suffix } of variants) this.claim(`${name}-${suffix}`, name, 'variant ID')
    return this
  }

  private claim(id: string, name: string, kind: string): void {
    const owner = this.aliasMap.get(id)
    if (owner) throw new Error(`Provider ${kind} "${id}" is already registered for "${owner}"`)
    this.aliasMap.set(id, name)
  }

  registerAll(extensions: readonly ProviderExtension[]): this {
    for (const extension of extensions) this.register(extension)
    return this
  }

  unregister(name: string): boolean {
    const extension = this.extensions.get(name)
    if (!extension) return false
    extension.clearCache()
    this.extensions.delete(name)
    for (const [id, owner] of this.aliasMap) if (owner === name) this.aliasMap.delete(id)
    return true
  }

  clear(): void {
    this.extensions.clear()
    this.aliasMap.clear()
  }

  // ---- ids ----------------------------------------------------------------------------------------------

  get(id: string): ProviderExtension | undefined {
    return this.extensions.get(id) ?? this.extensions.get(this.aliasMap.get(id) ?? '')
  }

  getTyped<Extension extends ProviderExtension>(id: string): Extension | undefined {
    return this.get(id) as Extension | undefined
  }

  has(id: string): boolean {
    return this.extensions.has(id) || this.aliasMap.has(id)
  }

  getAll(): ProviderExtension[] {
    return [...this.extensions.values()]
  }

  getAllProviderIds(): string[] {
    return [...new Set(this.getAll().flatMap((extension) => extension.getProviderIds()))]
  }

  resolveProviderIdWithMode(baseId: string, mode?: string): string | null {
    const extension = this.get(baseId)
    if (!extension) return null
    if (!mode) return extension.config.name
    return extension.getVariant(mode) ? `${extension.config.name}-${mode}` : null
  }

  parseProviderId(id: string): ParsedProviderId | null {
    for (const { config } of this.extensions.values()) {
      const variant = config.variants?.find(({ suffix }) => `${config.name}-${suffix}` === id)
      if (variant) return { baseId: config.name, mode: variant.suffix, isVariant: true }
    }
    const extension = this.get(id)
    return extension ? { baseId: extension.config.name, isVariant: false } : null
  }

  isVariant(id: string): boolean {
    return this.parseProviderId(id)?.isVariant ?? false
  }

  getBaseProviderId(id: string): string | null {
    return this.parseProviderId(id)?.baseId ?? null
  }

  getVariantMode(id: string): string | null {
    return this.parseProviderId(id)?.mode ?? null
  }

  getVariants(baseId: string): string[] {
    const config = this.get(baseId)?.config
    return config?.variants?.map(({ suffix }) => `${config.name}-${suffix}`) ?? []
  }

  private findVariant(id: string): ProviderVariant | undefined {
    const parsed = this.parseProviderId(id)
    return parsed?.mode ? this.extensions.get(parsed.baseId)?.getVariant(parsed.mode) : undefined
  }

  // ---- providers and their models -----------------------------------------------------------------------

  async createProvider(id: string, settings?: ProviderSettings): Promise<ProviderV4> {
    const parsed = this.parseProviderId(id)
    const extension = parsed && this.extensions.get(parsed.baseId)
    if (!extension) {
      throw new Error(
        `Provider extension "${parsed?.baseId ?? id}" not found. Did you forget to register it?`,
      )
    }
    try {
      return await extension.createProvider(settings, parsed.mode)
    } catch (error) {
      throw new ProviderCreationError(id, toError(error))
    }
  }

  /** For variants whose models aren't the provider's usual ones. */
  getModelResolver(id: string): ProviderVariant['resolveModel'] {
    return this.findVariant(id)?.resolveModel
  }

  // ---- tools of the providers ---------------------------------------------------------------------------

  getToolFactory(id: string, capability: ServerToolKind): ToolFactory | undefined {
    return (
      this.findVariant(id)?.toolFactories?.[capability] ?? this.get(id)?.config.toolFactories?.[capability]
    )
  }

  /**
   * Looks under the provider's own id first, then along the label of the model ("zentriin.openai"), whose last
   * part names the API that a gateway passes the call to.
   */
  async resolveToolCapability(
    id: string,
    capability: ServerToolKind,
    modelProvider = '',
  ): Promise<{ factory: ToolFactory; provider: ProviderV4 } | undefined> {
    for (const candidate of [id, ...modelProvider.split('.').reverse()]) {
      const factory = this.getToolFactory(candidate, capability)
      const provider = factory && (await this.getToolProvider(candidate))
      if (provider) return { factory, provider }
    }
    return undefined
  }

  /** Fit to describe tools, and for nothing else: it may hold no key. */
  async getToolProvider(id: string): Promise<ProviderV4 | undefined> {
    const parsed = this.parseProviderId(id)
    const extension = parsed && this.extensions.get(parsed.baseId)
    if (!extension) return undefined
    try {
      const settings = extension.getCachedProvider(parsed.mode) ? undefined : { apiKey: '_tool_descriptor' }
      return await extension.createProvider(settings, parsed.mode)
    } catch {
      // The call goes on without the provider's tool.
      return undefined
    }
  }
}

interface ParsedProviderId {
  baseId: string
  mode?: string
  isVariant: boolean
}

export class ProviderCreationError extends Error {
  override readonly name = 'ProviderCreationError'

  constructor(
    readonly providerId: string,
    override readonly cause: Error,
  ) {
    super(`Failed to create provider "${providerId}"`, { cause })
  }
}
