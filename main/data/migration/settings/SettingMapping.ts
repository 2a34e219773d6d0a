import type { MigrationSources } from '../sources/types'

/** A setting that is copied as it is. */
export interface SettingMapping {
  /** With full stops between the members of nested records. */
  originalKey: string
  targetKey: string
}

/** By the stores in which the previous generation kept them, and by the slices of the last one. */
interface SettingMappings {
  electronStore: readonly SettingMapping[]
  localStorage: readonly SettingMapping[]
  dexieSettings: readonly SettingMapping[]
  reduxState: Readonly<Record<string, readonly SettingMapping[]>>
}

/** A setting of another kind than today's would break whoever reads it. */
export function copySimpleSettings(
  old: MigrationSources,
  mappings: SettingMappings,
  defaults: object,
): [key: string, value: unknown][] {
  const copy = (list: readonly SettingMapping[], read: (key: string) => unknown) =>
    list.flatMap(({ originalKey, targetKey }): [string, unknown][] => {
      const value = read(originalKey)
      const usual: unknown = Reflect.get(defaults, targetKey)
      const isOfKind =
        usual === null || (typeof value === typeof usual && Array.isArray(value) === Array.isArray(usual))
      return value !== undefined && value !== null && isOfKind ? [[targetKey, value]] : []
    })
  return [
    ...copy(mappings.electronStore, (key) => old.electronStore.get(key)),
    ...copy(mappings.localStorage, (key) => old.localStorage.get(key)),
    ...copy(mappings.dexieSettings, (key) => old.dexieSettings.get(key)),
    ...Object.entries(mappings.reduxState).flatMap(([slice, list]) =>
      // Keys of commands come from the list of shortcuts alone.
      copy(
        list.filter(({ targetKey }) => !targetKey.startsWith('shortcut.')),
        (key) => old.reduxState.get(slice, key),
      ),
    ),
  ]
}
