import { useEffect, useState } from 'react'

import type { IconRef } from './iconRegistry'
import type { IconObject } from './logo'

type Catalog = Readonly<Record<string, IconObject | undefined>>

/** Loads a catalogue once, and keeps it at hand for reading without a wait. */
class LazyCatalog {
  private loading: Promise<Catalog> | null = null
  loaded: Catalog | null = null

  constructor(private readonly fetchCatalog: () => Promise<Catalog>) {}

  load = (): Promise<Catalog> => {
    this.loading ??= this.fetchCatalog().then((catalog) => (this.loaded = catalog))
    return this.loading
  }
}

const providerLogos = new LazyCatalog(() =>
  import('./providerLogos').then(({ PROVIDER_ICON_CATALOG }) => PROVIDER_ICON_CATALOG),
)
const modelLogos = new LazyCatalog(() =>
  import('./modelLogos').then(({ MODEL_ICON_CATALOG }) => MODEL_ICON_CATALOG),
)

const catalogOf = ({ kind }: IconRef) => (kind === 'provider' ? providerLogos : modelLogos)

/** All provider logos, for choosing one. */
export const loadProviderIconCatalog = providerLogos.load

/** All model logos, for drawing them at once. */
export const loadModelIconCatalog = modelLogos.load

/**
 * The logo that a ref names. Nothing while its catalogue loads, and for good when there is none; callers show
 * a letter meanwhile.
 */
export function useIcon(ref: IconRef | undefined): IconObject | undefined {
  const [, setLoadedFor] = useState<IconRef['kind']>()
  const kind = ref?.kind
  const isMissing = ref !== undefined && !catalogOf(ref).loaded

  useEffect(() => {
    if (!kind || !isMissing) return
    let isWanted = true
    catalogOf({ kind, key: '' })
      .load()
      .then(
        () => isWanted && setLoadedFor(kind),
        // The letters stay; a catalogue that is part of the program fails only together with it.
        () => undefined,
      )
    return () => {
      isWanted = false
    }
  }, [kind, isMissing])

  return ref && catalogOf(ref).loaded?.[ref.key]
}
