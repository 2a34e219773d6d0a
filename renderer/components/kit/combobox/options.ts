import { searchFor } from '@shared/utils/searchFor'
import type { ReactElement } from 'react'

export interface ComboboxOption {
  value: string
  label: string
  icon?: ReactElement
  description?: string
  /** Finds it, and isn't shown. */
  keywords?: string
  disabled?: boolean
}

export function searchOptions<Option extends ComboboxOption>(
  options: readonly Option[],
  search: string,
): readonly Option[] {
  const fits = searchFor(search)
  return options.filter(({ label, description, keywords }) => fits(label, description, keywords))
}
