import { toDisposable } from '../../core/lifecycle'
import { onClockJump } from '../scheduler/clockJumps'
import type { PowerSystem } from './PowerSystem'
import { ask, runBeside } from './systemProgram'

/** Sleep shows only afterwards, as time that is missing; of locked screens and shutdowns no program tells. */
export const macPower: PowerSystem = {
  watch: (listener) => {
    const clock = onClockJump(() => {
      listener('suspend')
      listener('resume')
    })
    const battery = runBeside('pmset', ['-g', 'pslog'], {
      onLine: (line) => {
        const isOnBattery = readSource(line)
        if (isOnBattery !== undefined) listener(isOnBattery ? 'on-battery' : 'on-ac')
      },
    })
    return toDisposable(() => {
      clock.dispose()
      battery.dispose()
    })
  },
  isOnBattery: async () => readSource((await ask('pmset', ['-g', 'batt'])) ?? ''),
  getIdleTime: async () => {
    const answer = await ask('ioreg', ['-rd1', '-c', 'IOHIDSystem'])
    const nanoseconds = /"HIDIdleTime" = (\d+)/.exec(answer ?? '')?.[1]
    return nanoseconds === undefined ? undefined : Number(nanoseconds) / 1e9
  },
  preventSleep: (onFailure) => runBeside('caffeinate', ['-i'], { onFailure }),
}

function readSource(text: string): boolean | undefined {
  const source = /drawing from '(\w+) Power'/.exec(text)?.[1]
  return source === undefined ? undefined : source !== 'AC'
}
