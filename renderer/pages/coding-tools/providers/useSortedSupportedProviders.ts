import type { CodeCli, CodeToolState } from '@shared/data/preference'
import type { Provider } from '@shared/data/provider'
import { useState } from 'react'

interface SortedProvidersOptions {
  providers: readonly Provider[]
  currentToolState: CodeToolState
  selectedCliTool: CodeCli
  filterProviders: (providers: readonly Provider[]) => Provider[]
  reorderProviders: (ids: string[]) => Promise<void>
  onReorderError: (error: unknown) => void
  /** The tool's own sign-in, the gateway. */
  prependedProviders?: readonly Provider[]
}

/** The providers of a tool in the person's order, which shows before it is stored. */
export function useSortedSupportedProviders({
  providers,
  currentToolState,
  selectedCliTool,
  filterProviders,
  reorderProviders,
  onReorderError,
  prependedProviders,
}: SortedProvidersOptions) {
  const [dropped, setDropped] = useState<{ toolId: CodeCli; ids: readonly string[] }>()

  const listed = [...(prependedProviders ?? []), ...filterProviders(providers)]
  const stored = sortBy(listed, ({ id }) => currentToolState.providers[id]?.sortIndex ?? Infinity)
  const droppedIds = dropped?.toolId === selectedCliTool ? dropped.ids : []
  const supportedProviders = sortBy(stored, ({ id }) => {
    const at = droppedIds.indexOf(id)
    return at < 0 ? Infinity : at
  })

  const onReorder = async (next: readonly Provider[]) => {
    const ids = next.map(({ id }) => id)
    setDropped({ toolId: selectedCliTool, ids })
    try {
      await reorderProviders(ids)
    } catch (error) {
      setDropped(undefined)
      onReorderError(error)
      throw error
    }
  }
  return { supportedProviders, onReorder }
}

/** Those of one place stay as they are; `Infinity - Infinity` is no number. */
const sortBy = (list: readonly Provider[], placeOf: (provider: Provider) => number) =>
  list.toSorted((one, other) => {
    const [first, second] = [placeOf(one), placeOf(other)]
    return first === second ? 0 : first - second
  })
