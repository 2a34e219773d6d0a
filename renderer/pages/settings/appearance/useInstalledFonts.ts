import { useEffect, useState } from 'react'

import { compareNames } from '@renderer/i18n/formats'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useInstalledFonts')

declare global {
  interface Window {
    queryLocalFonts?: () => Promise<{ family: string }[]>
  }
}

/** The families on this computer by name; undefined while they are not known. */
export function useInstalledFonts(): readonly string[] | undefined {
  const [families, setFamilies] = useState<string[]>()
  useEffect(() => {
    let isWanted = true
    window.queryLocalFonts?.().then(
      (fonts) => {
        const names = [...new Set(fonts.map(({ family }) => family))]
        // None at all: the browser doesn't tell.
        if (isWanted && names.length) setFamilies(names.toSorted(compareNames))
      },
      (error: unknown) => logger.warn('The browser does not tell the installed fonts', error),
    )
    return () => {
      isWanted = false
    }
  }, [])
  return families
}
