import { PACKED_SETTINGS } from './program.ts'

/**
 * What only the owner of a service or the maker of a package can give: registrations, secrets and addresses that must not
 * stand in the sources. They come from the environment, in an installed program from that in which it was packed.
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

/** For a package. */
export const collectServiceSettings = (): ServiceSettings =>
  Object.fromEntries(
    SERVICE_SETTINGS.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])),
  )
