/**
 * What only the owner of a service can give: secrets and addresses that must not stand in the program. They come
 * from the environment.
 */
type ServiceSetting =
  | 'ZENTRIAI_CLIENT_SECRET'
  | 'QUOR_PROXY_HOST'
  | 'GROK_CLIENT_VERSION'
  | 'SIGN_IN_REGISTRATIONS'

export const findServiceSetting = (name: ServiceSetting): string | undefined => process.env[name] || undefined

export function readServiceSetting(name: ServiceSetting, service: string): string {
  const value = findServiceSetting(name)
  if (!value) throw new Error(`${service} is not configured: the environment variable ${name} is missing.`)
  return value
}
