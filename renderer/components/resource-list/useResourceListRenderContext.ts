import { useMemo } from 'react'

import {
  useResourceListActions,
  useResourceListControls,
  useResourceListInternals,
  useResourceListMeta,
  useResourceListSourceItems,
  useResourceListView,
} from './context'

/** Everything of the list for a component that draws parts of its own; what changes often is read when asked. */
export function useResourceListRenderContext() {
  const actions = useResourceListActions()
  const meta = useResourceListMeta()
  const sourceItems = useResourceListSourceItems()
  const view = useResourceListView()
  const controls = useResourceListControls()
  const { ui } = useResourceListInternals()
  return useMemo(() => {
    const { groups, sections } = view
    const state = {
      ...controls,
      get activeId() {
        return ui.getUiSnapshot().activeId
      },
      get draggingId() {
        return ui.getUiSnapshot().draggingId
      },
      get renamingId() {
        return ui.getUiSnapshot().renamingId
      },
      get revealFocus() {
        return ui.getUiSnapshot().revealFocus
      },
      get selectedId() {
        return ui.getUiSnapshot().selectedId
      },
      get collapsedGroups() {
        return [
          ...sections.filter(({ collapsed }) => collapsed).map(({ section }) => section.id),
          ...groups.filter(({ collapsed }) => collapsed).map(({ group }) => group.id),
        ]
      },
      get groupVisibleCounts() {
        return Object.fromEntries(groups.map(({ group, visibleCount }) => [group.id, visibleCount]))
      },
    }
    return { actions, meta, sourceItems, view, state }
  }, [actions, meta, sourceItems, view, controls, ui])
}
