import { isNodeError } from './fs'

export function isProcessRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return isNodeError(error, 'EPERM') // It runs, but belongs to another user.
  }
}
