import { useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { loggerService } from '@renderer/services/LoggerService'

import { useCache } from './useCache'

const logger = loggerService.withContext('useBundledCatalog')

interface BundledCatalog<Item> {
  /** Name of the catalogue in the log. */
  catalog: string
  enabled?: boolean
  /** Must be the same function in every render, or the catalogue is loaded again and again. */
  load: (resourcesPath: string, language: string) => Promise<Item[]>
}

/** A list that ships with the application, in the user's language. */
export function useBundledCatalog<Item>({ catalog, enabled = true, load }: BundledCatalog<Item>) {
  const { i18n } = useTranslation()
  // The user's choice, also while the application itself has no texts in that language.
  const language = i18n.language ?? 'en-US'
  const [resourcesPath] = useCache('app.path.resources')
  const [loaded, setLoaded] = useState<{ items: Item[]; from?: Source }>({ items: [] })
  const source = useMemo<Source>(
    () => ({ catalog, language, load, resourcesPath }),
    [catalog, language, load, resourcesPath],
  )

  useEffect(() => {
    if (!enabled) return
    if (!resourcesPath) {
      logger.warn('Bundled catalog resources path is not ready', { catalog })
      return
    }
    let isOutdated = false
    const finish = (items: Item[]) => !isOutdated && setLoaded({ items, from: source })
    load(resourcesPath, language).then(finish, (error: unknown) => {
      if (!isOutdated) logger.error('Failed to load bundled catalog', { catalog, error })
      finish([])
    })
    return () => {
      isOutdated = true
    }
  }, [catalog, enabled, language, load, resourcesPath, source])

  const canLoad = enabled && Boolean(resourcesPath)
  return {
    isLoading: canLoad && loaded.from !== source,
    items: enabled && !resourcesPath ? NO_ITEMS : loaded.items,
  }
}

/** Identifies what the items were loaded from. */
type Source = object
const NO_ITEMS: never[] = []
