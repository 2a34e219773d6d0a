import { isRecord } from '@shared/utils/isRecord'

import type { ProviderOptions } from './AiRequest'

type Options = Record<string, unknown>

/** Objects are merged member by member; of everything else the later one wins. */
export function deepMerge(earlier: Options, later: Options): Options {
  const merged = { ...earlier }
  for (const [name, value] of Object.entries(later)) {
    const before = merged[name]
    merged[name] = isRecord(before) && isRecord(value) ? deepMerge(before, value) : value
  }
  return merged
}

/** Namespace by namespace. */
export function mergeProviderOptions(...maps: (ProviderOptions | undefined)[]): ProviderOptions {
  const merged: ProviderOptions = {}
  for (const map of maps) {
    for (const [namespace, options] of Object.entries(map ?? {})) {
      if (!options) continue
      const earlier = merged[namespace]
      merged[namespace] = earlier ? deepMerge(earlier, options) : options
    }
  }
  return merged
}
