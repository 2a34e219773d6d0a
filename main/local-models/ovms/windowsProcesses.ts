import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { askProgram } from '@runtime/desktop/askProgram'
import { powerShellProgram } from '@runtime/desktop/windowsProgram'
import { z } from 'zod'

const GONE_WITHIN_MS = 5000
const LOOK_MS = 300

const processSchema = z.object({
  ProcessId: z.number(),
  ParentProcessId: z.number(),
  /** Null for those of the system. */
  ExecutablePath: z.string().nullable(),
})
type WindowsProcess = z.infer<typeof processSchema>

const LIST =
  'Get-CimInstance Win32_Process | Select-Object ProcessId, ParentProcessId, ExecutablePath | ConvertTo-Json -Compress'

/** Else people's names come in the letters of old consoles. */
const IN_UTF8 = '[Console]::OutputEncoding = [Text.Encoding]::UTF8; '

const askPowerShell = (command: string) =>
  askProgram(powerShellProgram(), ['-NoProfile', '-NonInteractive', '-Command', IN_UTF8 + command])

export async function listProcesses(): Promise<WindowsProcess[]> {
  return z.array(processSchema).parse(JSON.parse((await askPowerShell(LIST)).replace(/^\uFEFF/, '')))
}

/** Windows writes one path in many ways of upper and lower case. */
export function findProcessesOf(program: string, processes: readonly WindowsProcess[]): number[] {
  const wanted = path.win32.normalize(program).toLowerCase()
  return processes
    .filter(({ ExecutablePath: found }) => found && path.win32.normalize(found).toLowerCase() === wanted)
    .map(({ ProcessId: id }) => id)
}

/** The processes with all that they have started. */
export function withDescendants(ids: readonly number[], processes: readonly WindowsProcess[]): number[] {
  const all = new Set(ids)
  // What is added on the way is looked at as well.
  for (const id of all) {
    for (const { ProcessId: child, ParentProcessId: parent } of processes) if (parent === id) all.add(child)
  }
  return [...all]
}

/** False when one of them is still there after a while. */
export async function endProcesses(ids: readonly number[]): Promise<boolean> {
  const all = withDescendants(ids, await listProcesses())
  // Those that are gone already are no fault.
  await askPowerShell(`Stop-Process -Id ${all.join(',')} -Force -ErrorAction SilentlyContinue; exit 0`)
  for (const giveUpAt = Date.now() + GONE_WITHIN_MS; ; await delay(LOOK_MS)) {
    const left = await listProcesses()
    if (!left.some(({ ProcessId: id }) => all.includes(id))) return true
    if (Date.now() > giveUpAt) return false
  }
}
