/** To a process that leads a group of its own, and all that it has started there. False when nobody is left of them. */
export function signalGroup(leader: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-leader, signal)
  } catch {
    return false
  }
}
