import type { Provider } from '@shared/data/provider'

type Instance = Pick<Provider, 'id' | 'presetProviderId'>

export type ProviderListEntry<P extends Instance> =
  | { kind: 'single'; provider: P }
  | { kind: 'group'; presetProviderId: string; members: P[] }

/** What is dragged as one. */
interface ProviderBlock {
  providerIds: string[]
}

/** Services to which the user has several accounts. */
export function getGroupedPresetIds(providers: readonly Instance[]): Set<string> {
  const byPreset = Map.groupBy(providers, ({ presetProviderId }) => presetProviderId)
  return new Set([...byPreset].flatMap(([id, members]) => (id && members.length > 1 ? id : [])))
}

/** The accounts of one service stand together, where its first one stands. */
export function groupProvidersByPreset<P extends Instance>(providers: readonly P[]): ProviderListEntry<P>[] {
  const grouped = getGroupedPresetIds(providers)
  const groups = new Map<string, P[]>()
  const entries: ProviderListEntry<P>[] = []
  for (const provider of providers) {
    const { presetProviderId } = provider
    if (!presetProviderId || !grouped.has(presetProviderId)) {
      entries.push({ kind: 'single', provider })
      continue
    }
    const members = groups.get(presetProviderId)
    if (members) {
      members.push(provider)
      continue
    }
    const group = [provider]
    groups.set(presetProviderId, group)
    entries.push({ kind: 'group', presetProviderId, members: group })
  }
  return entries
}

export const membersOf = <P extends Instance>(entry: ProviderListEntry<P>): P[] =>
  entry.kind === 'single' ? [entry.provider] : entry.members

/** A block lands wholly before or after the one on which it is dropped; the same array when nothing moves. */
export function reorderProviderBlocks<P extends Instance>({
  providers,
  items,
  oldIndex,
  newIndex,
}: {
  providers: P[]
  items: readonly ProviderBlock[]
  oldIndex: number
  newIndex: number
}): P[] {
  const source = new Set(items[oldIndex]?.providerIds)
  const target = new Set(items[newIndex]?.providerIds)
  const moving = providers.filter(({ id }) => source.has(id))
  const remaining = providers.filter(({ id }) => !source.has(id))
  const isTarget = ({ id }: P) => target.has(id)
  const isDown = oldIndex < newIndex
  const at = isDown ? remaining.findLastIndex(isTarget) : remaining.findIndex(isTarget)
  if (oldIndex === newIndex || moving.length === 0 || at < 0) return providers
  return remaining.toSpliced(isDown ? at + 1 : at, 0, ...moving)
}
