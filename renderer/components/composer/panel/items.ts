import { foldText } from '@shared/utils/foldText'
import type { ReactNode } from 'react'

import type { ComposerEditor } from '../editor/ComposerEditor'

/** Something that a composer offers: a row of its panel, and a button beside the text when the user wants one there. */
export interface ComposerTool {
  id: string
  label: string
  /** In one line, behind the label. */
  description?: ReactNode
  icon?: ReactNode
  suffix?: ReactNode
  /** Further words by which it is found. */
  searchAliases?: readonly string[]
  /** Switched on, or chosen. Leave it out where nothing can be. */
  isActive?: boolean
  isDisabled?: boolean
  /** Says why. */
  disabledReason?: string
  /** Stays below the list, whatever is searched for. */
  isFixedToBottom?: boolean
  /** Several can be chosen, one after the other. */
  keepsPanelOpen?: boolean
  /** Opens a list of its own. */
  items?: readonly ComposerTool[]
  /** Further rows of that list, for which somebody else has to be asked. Stays the same function. */
  search?: (query: string) => Promise<readonly ComposerTool[]>
  run?: (context: { editor: ComposerEditor }) => void
}

/** What opens when its character is typed at the beginning of a word. */
export interface ComposerMenu extends Pick<ComposerTool, 'label' | 'items' | 'search'> {
  /** One character. */
  trigger: string
}

export const opensList = ({ items, search }: ComposerTool): boolean =>
  items !== undefined || search !== undefined

const textOf = ({ label, description, searchAliases = [] }: ComposerTool): string =>
  foldText([label, typeof description === 'string' ? description : '', ...searchAliases].join(' '))

/** The rows for a search, and those within lists that it finds. Better matches come first, then the given order. */
export function searchTools(
  tools: readonly ComposerTool[],
  search: string,
  toPinyin?: (text: string) => string,
): ComposerTool[] {
  const query = foldText(search.trim())
  if (!query) return [...tools]
  const isCommand = (tool: ComposerTool) => !opensList(tool) && !tool.isDisabled && !tool.isFixedToBottom
  const found = tools
    .flatMap((tool) => [tool, ...(tool.items ?? []).filter(isCommand)])
    .map((tool) => ({ tool, score: scoreOf(tool, query, toPinyin) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score)
    .map(({ tool }) => tool)
  const others = tools.filter((tool) => tool.isFixedToBottom && !found.includes(tool))
  return found.length > 0 ? [...found, ...others] : []
}

function scoreOf(tool: ComposerTool, query: string, toPinyin?: (text: string) => string): number {
  const label = foldText(tool.label)
  if (label === query) return 4
  if (label.startsWith(query)) return 3
  if (label.includes(query)) return 2
  const text = textOf(tool)
  return text.includes(query) || toPinyin?.(text).includes(query) ? 1 : 0
}
