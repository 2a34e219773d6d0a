import { foldText } from '@shared/utils/foldText'
import type { ReactNode } from 'react'

export interface TreeSelectOption {
  value: string
  title: string
  /** Default: the value. */
  key?: string
  icon?: ReactNode
  disabled?: boolean
  /** False: a press only unfolds it. */
  selectable?: boolean
  children?: TreeSelectOption[]
}

/** The options that fit the search, with all above them. */
export function toVisibleTree(
  options: readonly TreeSelectOption[],
  search: string,
  filterOption?: (option: TreeSelectOption, search: string) => boolean,
): TreeSelectOption[] {
  const wanted = foldText(search.trim())
  if (!wanted) return [...options]
  const fits = (option: TreeSelectOption) =>
    filterOption ? filterOption(option, search) : foldText(option.title).includes(wanted)
  return options.flatMap((option) => {
    const children = toVisibleTree(option.children ?? [], search, filterOption)
    return children.length > 0 || fits(option) ? { ...option, children } : []
  })
}
