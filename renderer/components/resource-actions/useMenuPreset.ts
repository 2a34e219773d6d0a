import { useMemo } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

import type { ResolvedAction } from './actions'

/** The actions of one kind of record, as its registry gives and runs them. */
export interface ActionMenu<Context> {
  getActions: (context: Context) => readonly ResolvedAction[]
  run: (action: ResolvedAction, context: Context) => unknown
}

export interface MenuPresetOptions<Item, Context> {
  menu: ActionMenu<Context>
  getActionContext: (item: Item) => Context
}

/** Binds a menu to the rows of a list: what a caller adds to an item's context goes before what the page says. */
export function useMenuPreset<Item, Context extends object>(options: MenuPresetOptions<Item, Context>) {
  const latest = useLatest(options)
  return useMemo(() => {
    const contextOf = (item: Item, override?: Partial<Context>): Context => ({
      ...latest.current.getActionContext(item),
      ...override,
    })
    return {
      getActions: (item: Item, override?: Partial<Context>) =>
        latest.current.menu.getActions(contextOf(item, override)),
      onAction: async (item: Item, action: ResolvedAction, override?: Partial<Context>): Promise<void> => {
        await latest.current.menu.run(action, contextOf(item, override))
      },
    }
  }, [latest])
}
