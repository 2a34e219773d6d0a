import type { RendererPersistCacheSchema, TabRecord } from '@shared/data/cache'

import { askToDrop, leaveField } from '@renderer/components/kit'
import { cacheService } from '@renderer/services/cache/CacheService'
import { ipcApi } from '@renderer/services/ipcApi'
import { keepShownPlaces } from '@renderer/services/lastPlaces'
import { loggerService } from '@renderer/services/LoggerService'

import * as change from './tabList'
import { TabLruManager } from './TabLruManager'

const logger = loggerService.withContext('Tabs')

interface TabStoreOptions {
  initialDefaultTab: TabRecord | null
  includePinnedTabs: boolean
}

/** The tabs of one window. Changes count at once, so that two quick ones know of each other. */
export class TabStore {
  private list: change.TabList
  private readonly listeners = new Set<() => void>()
  private readonly lru = new TabLruManager()
  private readonly heldAwake = new Set<string>()
  /** One for each form in which something is typed and not stored. */
  private readonly unsavedInputs = new Set<{ tabId: string }>()

  constructor(private readonly options: TabStoreOptions) {
    const { normalTabs, activeTabId } = readSession(options)
    this.list = change.computeInitialSession({
      ...options,
      pinnedTabs: change.migratePinnedTabs(cacheService.getPersist('ui.tabs.pinned')).tabs,
      persistedNormalTabs: normalTabs,
      persistedActiveTabId: activeTabId,
    })
    this.store()
  }

  readonly getList = (): change.TabList => this.list
  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }
  readonly findTab = (id: string | undefined): TabRecord | undefined =>
    change.allTabs(this.list).find((tab) => tab.id === id)

  /** Shows an address and answers the id of its tab. One in which something typed would be lost asks before it goes there. */
  readonly openTab = (url: string, options?: change.OpenTabOptions): string => {
    const [list, id] = change.openTab(this.list, url, options)
    // A window for one tab has no tab bar: what it shows could not be reached any more.
    const isOneTooMany = this.options.initialDefaultTab === null && change.allTabs(list).length > 1
    if (isOneTooMany) this.openWindow(change.allTabs(list).find((tab) => tab.id === id)!)
    else if (this.findTab(id)?.url === url || !this.hasUnsavedInput(id)) this.set(list)
    else void this.askAndMove(id, url, options)
    return id
  }

  private openWindow({ id, url, title, icon, type }: TabRecord): void {
    ipcApi
      .request('tab.detach', { id, url, title, icon, type })
      .catch((error: unknown) => logger.error('Failed to open a tab in a window of its own', error))
  }

  /** Asks first where something typed would be lost. */
  readonly closeTabs = (ids: readonly string[], activateId = this.list.activeTabId): void => {
    const asked = ids.filter(this.hasUnsavedInput)
    this.drop(
      ids.filter((id) => !asked.includes(id)),
      activateId,
    )
    void this.askAndDrop(asked, activateId)
  }
  readonly closeTab = (id: string): void => this.closeTabs([id])
  readonly updateTab = (id: string, patch: Partial<TabRecord>): void =>
    this.set(change.updateTab(this.list, id, patch))
  readonly translateTitles = (): void => this.set(change.translateTitles(this.list))
  readonly setActiveTab = (id: string): void => this.set(change.activateTab(this.list, id))
  readonly setTabPinned = (id: string, isPinned: boolean): void =>
    this.set(change.setTabPinned(this.list, id, isPinned))
  /** To a place in the list that holds the tab. */
  readonly moveTab = (id: string, to: number): void => this.set(change.moveTab(this.list, id, to))

  /** Moves the tab into a window of its own. */
  get detachTab(): ((id: string, droppedAt?: { x: number; y: number }) => void) | undefined {
    return this.options.includePinnedTabs ? this.detach : undefined
  }

  private readonly detach = async (id: string, droppedAt?: { x: number; y: number }): Promise<void> => {
    if (!(await this.mayDrop(id))) return
    const tab = this.findTab(id)
    if (!tab) return
    keepShownPlaces()
    try {
      await ipcApi.request('tab.detach', { ...tab, ...(droppedAt && { droppedAt }) })
      this.drop([id])
    } catch (error) {
      logger.error('Failed to open a tab in a window of its own', error)
    }
  }

  /** Whether the page of a tab may go; shows it and asks when something typed would be lost. */
  readonly mayDrop = async (id: string): Promise<boolean> => {
    if (!this.hasUnsavedInput(id)) return true
    this.setActiveTab(id)
    return askToDrop()
  }

  /** Tells that something is typed in a tab and not stored; gives back what ends this. */
  readonly holdInput = (tabId: string): (() => void) => {
    const input = { tabId }
    this.unsavedInputs.add(input)
    return () => void this.unsavedInputs.delete(input)
  }

  private readonly hasUnsavedInput = (id: string): boolean =>
    [...this.unsavedInputs].some(({ tabId }) => tabId === id)

  /** One after the other; the first that is kept ends it and stays in front. */
  private async askAndDrop(ids: readonly string[], activateId: string): Promise<void> {
    for (const id of ids) {
      if (!(await this.mayDrop(id))) return
      this.drop([id], activateId)
    }
  }

  private async askAndMove(id: string, url: string, options?: change.OpenTabOptions): Promise<void> {
    if (await this.mayDrop(id)) this.set(change.openTab(this.list, url, { ...options, id })[0])
  }

  private drop(ids: readonly string[], activateId?: string): void {
    for (const id of ids) this.heldAwake.delete(id)
    this.set(change.closeTabs(this.list, ids, activateId))
  }

  /** Keeps the page of a tab that has something to lose; see `useKeepTabAwake`. */
  readonly holdAwake = (id: string, isHeld: boolean): void => {
    if (isHeld) this.heldAwake.add(id)
    else this.heldAwake.delete(id)
  }

  private set(list: change.TabList): void {
    if (list === this.list) return
    if (list.activeTabId !== this.list.activeTabId) leaveField()
    this.list = this.putToSleep(list)
    this.store()
    for (const listener of this.listeners) listener()
  }

  private putToSleep(list: change.TabList): change.TabList {
    const isHeld = (id: string) => this.heldAwake.has(id) || this.hasUnsavedInput(id)
    const ids = this.lru.checkAndGetDormantCandidates(change.allTabs(list), list.activeTabId, isHeld)
    return ids.reduce((next, id) => change.updateTab(next, id, { isDormant: true }), list)
  }

  /** Only the main window writes the stored tabs. */
  private store(): void {
    if (!this.options.includePinnedTabs) return
    const { pinnedTabs, normalTabs, activeTabId } = this.list
    cacheService.setPersist('ui.tabs.pinned', [...pinnedTabs])
    cacheService.setPersist('ui.tabs.session', { normalTabs: [...normalTabs], activeTabId })
  }
}

/** What was shown when the window hung or crashed could do it again: it sleeps behind a launchpad. */
function readSession({ includePinnedTabs }: TabStoreOptions): RendererPersistCacheSchema['ui.tabs.session'] {
  const session = cacheService.getPersist('ui.tabs.session')
  if (!includePinnedTabs || !cacheService.getShared('ui.tabs.has_failed')) return session
  cacheService.deleteShared('ui.tabs.has_failed')
  const [{ normalTabs, activeTabId }] = change.openTab(
    { ...session, pinnedTabs: [] },
    change.LAUNCHPAD_ROUTE_PATH,
  )
  return { normalTabs: [...normalTabs], activeTabId }
}
