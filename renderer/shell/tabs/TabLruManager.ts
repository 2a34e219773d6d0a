import type { TabRecord } from '@shared/data/cache'

import { loggerService } from '@renderer/services/LoggerService'

import { HOME_TAB_ID } from './tabList'

const logger = loggerService.withContext('TabLruManager')

interface TabLimits {
  /** So many tabs may be awake. A chat takes about 4 MB. */
  softCap: number
  /** Beyond this many, pinned tabs go to sleep, too. */
  hardCap: number
}
const TAB_LIMITS: Readonly<TabLimits> = { softCap: 12, hardCap: 20 }

/** Chooses the tabs that go to sleep when too many are awake: those that nobody has looked at for longest. */
export class TabLruManager {
  private softCap: number
  private hardCap: number

  constructor({ softCap, hardCap }: TabLimits = TAB_LIMITS) {
    this.softCap = softCap
    this.hardCap = hardCap
  }

  getLimits = (): TabLimits => ({ softCap: this.softCap, hardCap: this.hardCap })

  updateSoftCap(newSoftCap: number): void {
    this.softCap = newSoftCap
    logger.info('SoftCap updated', { newSoftCap })
  }

  updateHardCap(newHardCap: number): void {
    this.hardCap = newHardCap
    logger.info('HardCap updated', { newHardCap })
  }

  /** Answers ids. `isHeld` tells which tabs have something to lose; they never sleep. */
  checkAndGetDormantCandidates(
    tabs: readonly TabRecord[],
    activeTabId: string,
    isHeld: (id: string) => boolean = () => false,
  ): string[] {
    const { softCap, hardCap } = this
    const awake = tabs.filter(({ isDormant }) => !isDormant)
    const activeCount = awake.length
    if (activeCount <= softCap) return []

    const hardCapTriggered = activeCount > hardCap
    const candidates = awake
      .filter(({ id }) => id !== activeTabId && id !== HOME_TAB_ID && !isHeld(id))
      .filter(({ isPinned }) => hardCapTriggered || !isPinned)
      .toSorted((a, b) => (a.lastAccessTime ?? 0) - (b.lastAccessTime ?? 0))
    const toHibernate = activeCount - softCap
    if (hardCapTriggered) {
      logger.warn('Hard cap triggered - using relaxed exemption rules', {
        activeCount,
        hardCap,
        softCap,
        toHibernate,
      })
    }

    const ids = candidates.slice(0, toHibernate).map(({ id }) => id)
    const afterHibernation = activeCount - ids.length
    const shortfall = {
      activeCount,
      candidatesAvailable: candidates.length,
      willHibernate: ids.length,
      afterHibernation,
    }
    if (hardCapTriggered && afterHibernation > hardCap) {
      logger.error('Cannot guarantee hard cap - insufficient candidates', { ...shortfall, hardCap })
    } else if (afterHibernation > softCap) {
      logger.warn('Cannot reach soft cap - limited by available candidates', { ...shortfall, softCap })
    }
    if (ids.length > 0) {
      logger.info('Tabs selected for hibernation', {
        count: ids.length,
        ids,
        activeCount,
        softCap,
        hardCapTriggered,
      })
    }
    return ids
  }
}
