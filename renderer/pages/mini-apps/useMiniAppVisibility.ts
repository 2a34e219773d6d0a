import type { MiniApp, MiniAppStatus } from '@shared/data/miniApp'
import { useState } from 'react'

import { useMiniApps } from '@renderer/hooks/miniApps'
import { tellFailure } from '@renderer/services/tellFailure'

const sameRowsByIdAndStatus = (a: readonly MiniApp[], b: readonly MiniApp[]): boolean =>
  a.length === b.length &&
  a.every(({ appId, status }, index) => b[index]!.appId === appId && b[index]!.status === status)

/** A copy of a list that the user changes at once, until the stored one says something else. */
function useOwnList(stored: MiniApp[]) {
  const [{ list, seen }, set] = useState({ list: stored, seen: stored })
  if (seen !== stored) set({ list: sameRowsByIdAndStatus(list, stored) ? list : stored, seen: stored })
  return [list, (next: MiniApp[]) => set({ list: next, seen: stored })] as const
}

const without = (list: readonly MiniApp[], { appId }: MiniApp) => list.filter((app) => app.appId !== appId)
const withStatus = (apps: readonly MiniApp[], status: MiniAppStatus) =>
  apps.map((app) => ({ ...app, status }))

/** Which mini apps are shown and in which order, with the ways to change it. */
export function useMiniAppVisibility() {
  const { miniApps, disabled, updateAppStatus, setAppStatusBulk, reorderMiniAppsByStatus } = useMiniApps()
  const [visible, setVisible] = useOwnList(miniApps)
  const [hidden, setHidden] = useOwnList(disabled)

  const changeAll = (apps: readonly MiniApp[]) => {
    if (apps.length === 0) return
    const changes = apps.map(({ appId, status }) => ({ appId, status }))
    setAppStatusBulk(changes).catch((error: unknown) =>
      tellFailure(error, 'miniApps.update_partial_failure_generic'),
    )
  }
  const reorder = (list: 'visible' | 'disabled', from: number, to: number) => {
    if (from === to) return
    const [before, set] = list === 'visible' ? [visible, setVisible] : [hidden, setHidden]
    const ordered = before.toSpliced(from, 1).toSpliced(to, 0, before[from]!)
    set(ordered)
    reorderMiniAppsByStatus(list, ordered).catch((error: unknown) =>
      tellFailure(error, 'miniApp.reorder_failed'),
    )
  }

  return {
    visible,
    hidden,
    hide(app: MiniApp) {
      setVisible(without(visible, app))
      setHidden([...without(hidden, app), ...withStatus([app], 'disabled')])
      updateAppStatus(app.appId, 'disabled').catch((error: unknown) =>
        tellFailure(error, 'miniApp.hide_failed'),
      )
    },
    show(app: MiniApp) {
      setHidden(without(hidden, app))
      setVisible([...without(visible, app), ...withStatus([app], 'enabled')])
      updateAppStatus(app.appId, 'enabled').catch((error: unknown) =>
        tellFailure(error, 'miniApp.show_failed'),
      )
    },
    /** Pinned apps stay where they are. */
    swap() {
      const shown = withStatus(hidden, 'enabled')
      const gone = withStatus(
        visible.filter(({ status }) => status === 'enabled'),
        'disabled',
      )
      setVisible([...visible.filter(({ status }) => status === 'pinned'), ...shown])
      setHidden(gone)
      changeAll([...gone, ...shown])
    },
    reset() {
      const shown = withStatus(hidden, 'enabled')
      setVisible([...visible, ...shown])
      setHidden([])
      changeAll(shown)
    },
    reorderVisible: (from: number, to: number) => reorder('visible', from, to),
    reorderHidden: (from: number, to: number) => reorder('disabled', from, to),
  }
}
