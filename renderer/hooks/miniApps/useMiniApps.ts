import type {
  CreateMiniApp,
  MiniApp,
  MiniAppRegion,
  MiniAppStatus,
  UpdateMiniApp,
} from '@shared/data/miniApp'
import { useEffect, useMemo, useState } from 'react'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'

import { useInvalidateCache, useQuery } from '../dataApi'
import { type ReorderOptions, useReorder } from '../reorder'
import { useCache } from '../useCache'
import { detectUserRegion, settleAndInvalidate } from './miniApps'

const NO_APPS: MiniApp[] = []
const refresh = ['/mini-apps']

const isHidden = ({ status }: MiniApp): boolean => status === 'disabled'
const isShown = (app: MiniApp): boolean => !isHidden(app)

/** Reorder options for the shown or the hidden apps. The service stores a separate order for each. */
const orderOf = (isMeant: (app: MiniApp) => boolean): ReorderOptions<MiniApp> => ({
  idKey: 'appId',
  selectItems: (cached) => (cached as MiniApp[]).filter(isMeant),
  updateItems: (cached, items) => replaceInPlace(cached as MiniApp[], isMeant, items),
})
const visibleOrder = orderOf(isShown)
const hiddenOrder = orderOf(isHidden)

function replaceInPlace(
  apps: readonly MiniApp[],
  isMeant: (app: MiniApp) => boolean,
  ordered: readonly MiniApp[],
): MiniApp[] {
  const next = ordered.values()
  return apps.map((app) => (isMeant(app) ? (next.next().value ?? app) : app))
}

/** The mini apps that are available in the user's region, both shown and hidden ones. */
export function useMiniApps() {
  const { data = NO_APPS, isLoading, error, refetch } = useQuery('/mini-apps')
  const [openedKeepAliveMiniApps] = useCache('mini_app.keep_alive')
  const [currentMiniAppId] = useCache('mini_app.current_id')
  const region = useRegion()
  const invalidate = useInvalidateCache()
  const visible = useReorder<MiniApp>('/mini-apps', visibleOrder)
  const hidden = useReorder<MiniApp>('/mini-apps', hiddenOrder)

  const { miniApps, disabled } = useMemo(() => {
    const offered = data.filter(
      ({ supportedRegions }) => !supportedRegions || supportedRegions.includes(region),
    )
    const isPinned = ({ status }: MiniApp) => status === 'pinned'
    const shown = offered.filter(isShown)
    return {
      miniApps: [...shown.filter(isPinned), ...shown.filter((app) => !isPinned(app))],
      disabled: offered.filter(isHidden),
    }
  }, [data, region])

  const actions = useMemo(() => {
    const patch = (appId: string, status: MiniAppStatus) =>
      dataApiService.patch('/mini-apps/:appId', { params: { appId }, body: { status } })
    return {
      async updateAppStatus(appId: string, status: MiniAppStatus): Promise<void> {
        await patch(appId, status)
        await invalidate(refresh)
      },
      /** Changes many apps. Rejects when some of them couldn't be changed; the others are. */
      async setAppStatusBulk(changes: readonly { appId: string; status: MiniAppStatus }[]): Promise<void> {
        const results = await Promise.allSettled(changes.map(({ appId, status }) => patch(appId, status)))
        await settleAndInvalidate(results, invalidate, 'setAppStatusBulk')
        await invalidate(refresh)
      },
      async createCustomMiniApp(body: CreateMiniApp): Promise<void> {
        await dataApiService.post('/mini-apps', { body })
        await invalidate(refresh)
      },
      async updateCustomMiniApp(appId: string, body: UpdateMiniApp): Promise<void> {
        await dataApiService.patch('/mini-apps/:appId', { params: { appId }, body })
        await invalidate(refresh)
      },
      /** Refreshes an app after its logo has changed, which is stored separately. */
      refreshCustomMiniApp: (appId: string) => invalidate([...refresh, `/mini-apps/${appId}`]),
      async removeCustomMiniApp(appId: string): Promise<void> {
        await dataApiService.delete('/mini-apps/:appId', { params: { appId } })
        await invalidate(refresh)
      },
    }
  }, [invalidate])

  /** Stores a new order. Apps that aren't available in this region keep their positions. */
  const reorderMiniAppsByStatus = (
    list: 'visible' | 'disabled',
    ordered: readonly MiniApp[],
  ): Promise<void> => {
    const [order, isMeant] = list === 'disabled' ? [hidden, isHidden] : [visible, isShown]
    const ids = new Set(ordered.map(({ appId }) => appId))
    const isOrdered = ({ appId }: MiniApp) => ids.has(appId)
    return order.applyReorderedList(replaceInPlace(data.filter(isMeant), isOrdered, ordered))
  }

  return {
    openedKeepAliveMiniApps,
    currentMiniAppId,
    miniApps,
    disabled,
    isLoading,
    error,
    refetch,
    reorderMiniAppsByStatus,
    ...actions,
  }
}

function useRegion(): MiniAppRegion {
  const [region, setRegion] = useState<MiniAppRegion>('Global')
  useEffect(() => {
    let isGone = false
    void detectUserRegion().then((found) => !isGone && setRegion(found))
    return () => {
      isGone = true
    }
  }, [])
  return region
}
