import type { ProviderSettings } from '../providerSettings'
import type { ImageTaskTransport } from './ImageTaskTransport'

/** The services whose pictures are made in a job, by their id in the extension registry. */
const TRANSPORTS: Partial<Record<string, (settings: ProviderSettings) => Promise<ImageTaskTransport>>> = {
  dashscope: async (settings) => new (await import('./dashScope')).DashScopeTransport(settings),
  modelscope: async (settings) => new (await import('./modelScope')).ModelScopeTransport(settings),
  dmxapi: async (settings) => (await import('./dmxapi')).buildDmxapiTransport(settings),
  ppio: async (settings) => (await import('./ppio')).buildPpioTransport(settings),
  ollama: async (settings) => new (await import('./localServers')).OllamaTransport(settings),
  ovms: async (settings) => new (await import('./localServers')).OvmsTransport(settings),
}

export const hasImageTransport = (sdkProviderId: string): boolean => Object.hasOwn(TRANSPORTS, sdkProviderId)

export const resolveImageTransport = async (
  sdkProviderId: string,
  settings: ProviderSettings,
): Promise<ImageTaskTransport | undefined> =>
  hasImageTransport(sdkProviderId) ? TRANSPORTS[sdkProviderId]!(settings) : undefined
