import type { Disposable } from '../../core/lifecycle'
import { isMac, isWin } from '../../core/platform'
import { linuxPower } from './linuxPower'
import { macPower } from './macPower'
import { windowsPower } from './windowsPower'

export type PowerSignal =
  | 'suspend'
  | 'resume'
  | 'lock-screen'
  | 'unlock-screen'
  | 'on-ac'
  | 'on-battery'
  | 'shutdown'

/** What an operating system tells of its power, through the programs that come with it. */
export interface PowerSystem {
  /** Until it is disposed. A shutdown waits for that, too, but not for long. */
  watch(listener: (signal: PowerSignal) => void): Disposable
  /** Undefined where the system does not say, here and below. */
  isOnBattery(): Promise<boolean | undefined>
  /** Seconds since the last input of a person. */
  getIdleTime(): Promise<number | undefined>
  /** Keeps the computer from falling asleep by itself; `onFailure` when it does not. */
  preventSleep(onFailure: () => void): Disposable
}

export const powerSystem: PowerSystem = isWin ? windowsPower : isMac ? macPower : linuxPower
