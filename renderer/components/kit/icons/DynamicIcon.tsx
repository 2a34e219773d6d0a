import type { LucideProps } from 'lucide-react'
import { createElement, type ReactElement, useEffect, useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { getLoadedIconSet, iconOf, loadIconSet } from './iconSet'

const logger = loggerService.withContext('DynamicIcon')

interface DynamicIconProps extends LucideProps {
  name: string
  /** Shown while the icon set loads, and for a name that it lacks. */
  fallback?: ReactElement
}

/** An icon of the icon set by its name, as users and settings give it. */
export function DynamicIcon({ name, fallback, ...rest }: DynamicIconProps) {
  const [set, setSet] = useState(getLoadedIconSet)
  useEffect(() => {
    if (set) return
    let isWanted = true
    loadIconSet().then(
      (icons) => isWanted && setSet(icons),
      (error) => logger.warn('The icon set did not load', error),
    )
    return () => {
      isWanted = false
    }
  }, [set])

  const glyph = set && iconOf(set, name)
  return glyph ? createElement(glyph, { size: '1rem', ...rest }) : (fallback ?? null)
}
