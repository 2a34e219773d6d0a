import { joinPath } from '@renderer/components/kit'

/** A path as an agent writes it, which may begin in its folder. */
export function resolveWorkspacePath(workspacePath: string, written: string): string {
  const path = written.trim()
  if (/^(?:[\\/]|[a-z]:[\\/])/i.test(path)) return path
  return joinPath(workspacePath, path.replace(/^\.[\\/]+/, ''))
}
