import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'

import { toDisposable } from '../../core/lifecycle'
import { PROGRAM_NAME } from '../../core/program'
import type { PowerSignal, PowerSystem } from './PowerSystem'
import { ask, runBeside } from './systemProgram'

const SIGNALS: [pattern: RegExp, signal: PowerSignal][] = [
  [/\.Manager\.PrepareForSleep \(true,\)$/, 'suspend'],
  [/\.Manager\.PrepareForSleep \(false,\)$/, 'resume'],
  [/\.Manager\.PrepareForShutdown \(true,\)$/, 'shutdown'],
  [/login1\.Session'.*'LockedHint': <true>/, 'lock-screen'],
  [/login1\.Session'.*'LockedHint': <false>/, 'unlock-screen'],
]

const LOOK_AT_BATTERY_EVERY_MS = 30_000

/** The login manager tells of the session, the kernel of the battery. */
export const linuxPower: PowerSystem = {
  watch: (listener) => {
    // Without the lock the system would be down before anybody has heard of it.
    const monitor = ['gdbus', 'monitor', '--system', '--dest', 'org.freedesktop.login1']
    const session = runBeside('systemd-inhibit', [...describeLock('shutdown', 'delay'), ...monitor], {
      onLine: (line) => {
        const signal = SIGNALS.find(([pattern]) => pattern.test(line))?.[1]
        if (signal) listener(signal)
      },
    })
    const battery = setInterval(async () => {
      listener((await linuxPower.isOnBattery()) ? 'on-battery' : 'on-ac')
    }, LOOK_AT_BATTERY_EVERY_MS)
    return toDisposable(() => {
      clearInterval(battery)
      session.dispose()
    })
  },
  isOnBattery: () => readBattery('/sys/class/power_supply'),
  getIdleTime: async () => (await askGnome()) ?? (await askLoginManager()),
  preventSleep: (onFailure) =>
    runBeside('systemd-inhibit', [...describeLock('idle', 'block'), 'sleep', 'infinity'], { onFailure }),
}

const describeLock = (what: string, mode: string) => [
  `--what=${what}`,
  `--mode=${mode}`,
  `--who=${PROGRAM_NAME}`,
  `--why=${PROGRAM_NAME} is finishing background work`,
]

/** A computer without a battery never runs on one. */
export async function readBattery(folder: string): Promise<boolean | undefined> {
  try {
    const names = await readdir(folder)
    const read = (name: string, file: string) =>
      readFile(path.join(folder, name, file), 'utf8').then(
        (text) => text.trim(),
        () => '',
      )
    const states = names.map(async (name) => {
      // A mouse has a battery, too.
      if ((await read(name, 'type')) !== 'Battery' || (await read(name, 'scope')) === 'Device') return ''
      return read(name, 'status')
    })
    return (await Promise.all(states)).includes('Discharging')
  } catch {
    return undefined // A system without that folder, such as a container.
  }
}

async function askGnome(): Promise<number | undefined> {
  const name = 'org.gnome.Mutter.IdleMonitor'
  const target = ['--dest', name, '--object-path', '/org/gnome/Mutter/IdleMonitor/Core']
  const answer = await ask('gdbus', ['call', '--session', ...target, '--method', `${name}.GetIdletime`])
  const milliseconds = /\(uint64 (\d+),\)/.exec(answer ?? '')?.[1]
  return milliseconds === undefined ? undefined : Number(milliseconds) / 1000
}

/** Other desktops tell it when nobody has been there for some minutes. */
async function askLoginManager(): Promise<number | undefined> {
  const user = String(process.getuid?.())
  const answer = await ask('loginctl', ['show-user', user, '--property=IdleHint,IdleSinceHint'])
  if (answer === undefined) return undefined
  const since = /IdleSinceHint=(\d+)/.exec(answer)?.[1]
  return answer.includes('IdleHint=yes') && since ? Date.now() / 1000 - Number(since) / 1e6 : 0
}
