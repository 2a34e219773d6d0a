import { isRecord } from '@shared/utils/isRecord'

/** What stands in a settings file, whatever its language. Never changed in place. */
export type Settings = Readonly<Record<string, unknown>>
/** Where a value stands. A last step that ends in "*" means every key that begins so. */
export type SettingsPath = readonly string[]

/** Foreign files hold what they like: a list where a table is expected reads as an empty one. */
export const asSettings = (value: unknown): Settings => (isRecord(value) ? value : {})

export const readPath = (settings: Settings, path: SettingsPath): unknown =>
  path.reduce<unknown>((value, key) => asSettings(value)[key], settings)

/** Without a value the key goes, and so do the tables that this leaves empty. */
export function writePath(settings: Settings, [key = '', ...rest]: SettingsPath, value: unknown): Settings {
  if (rest.length > 0) {
    const before = asSettings(settings[key])
    const after = writePath(before, rest, value)
    if (after === before) return settings
    return writePath(settings, [key], Object.keys(after).length > 0 ? after : undefined)
  }
  if (value !== undefined) return { ...settings, [key]: value }
  const isMeant = (name: string) => (key.endsWith('*') ? name.startsWith(key.slice(0, -1)) : name === key)
  const kept = Object.entries(settings).filter(([name]) => !isMeant(name))
  return kept.length === Object.keys(settings).length ? settings : Object.fromEntries(kept)
}

/** Takes from another file what stands at these places, also that nothing stands there. */
export const takePaths = (settings: Settings, source: Settings, paths: readonly SettingsPath[]): Settings =>
  paths.reduce((result, path) => writePath(result, path, readPath(source, path)), settings)

export function isSameValue(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  if (one instanceof Date && other instanceof Date) return one.getTime() === other.getTime()
  if (Array.isArray(one) !== Array.isArray(other)) return false
  const keys = Object.keys(one)
  return (
    keys.length === Object.keys(other).length &&
    keys.every(
      (key) =>
        Object.hasOwn(other, key) &&
        isSameValue((one as Record<string, unknown>)[key], (other as Record<string, unknown>)[key]),
    )
  )
}
