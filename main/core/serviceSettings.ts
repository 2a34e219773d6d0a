import { PACKED_SETTINGS } from './program.ts'

/**
 * Settings that only the owner of a service or the maker of a package can provide: registrations, secrets and URLs that
 * must not be in the sources. They are environment variables; an installed program has the values from when it was
 * packaged.
 */
const SERVICE_SETTINGS = [
  'SIGN_IN_REGISTRATIONS',
  'ZENTRIAI_CLIENT_SECRET',
  'QUOR_PROXY_HOST',
  'GROK_CLIENT_VERSION',
  'IPINFO_TOKEN',
] as const
type ServiceSetting = (typeof SERVICE_SETTINGS)[number]
export type ServiceSettings = Partial<Record<ServiceSetting, string>>

export const findServiceSetting = (name: ServiceSetting): string | undefined =>
  process.env[name] || PACKED_SETTINGS?.[name]

export function readServiceSetting(name: ServiceSetting, service: string): string {
  const value = findServiceSetting(name)
  if (!value) throw new Error(`${service} is not configured: the environment variable ${name} is missing.`)
  return value
}

/** Collects the settings from the environment, to be included in a package. */
export const collectServiceSettings = (): ServiceSettings =>
  Object.fromEntries(
    SERVICE_SETTINGS.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])),
  )
