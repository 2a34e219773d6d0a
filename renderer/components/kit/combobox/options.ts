import { foldText } from '@shared/utils/foldText'
import type { ReactElement } from 'react'

export interface ComboboxOption {
  value: string
  label: string
  icon?: ReactElement
  description?: string
  disabled?: boolean
}

const normalize = (text: string) => foldText(text.trim())

/** Whether label and description of an option contain every word of the search. */
function matches(option: ComboboxOption, search: string): boolean {
  const text = normalize(`${option.label} ${option.description ?? ''}`)
  return normalize(search)
    .split(/\s+/)
    .every((word) => text.includes(word))
}

export function searchOptions<Option extends ComboboxOption>(
  options: readonly Option[],
  search: string,
  filterOption: (option: Option, search: string) => boolean = matches,
): readonly Option[] {
  return normalize(search) ? options.filter((option) => filterOption(option, search)) : options
}
