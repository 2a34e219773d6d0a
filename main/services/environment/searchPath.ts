import path from 'node:path'

import { isWin } from '../../core/platform'
import {
  type Environment,
  getBinaryExecutionEnv,
  getBinarySearchDirs,
  getBinaryShimsDir,
  getBundledGitDir,
} from './binaries'

const SEPARATOR = isWin ? ';' : ':'

/** Windows ignores the case of names, but a plain object doesn't, and may hold several. */
export const searchPathKeys = (env: Environment): string[] =>
  Object.keys(env).filter((key) => key.toLowerCase() === 'path')

const usualKey = () => (isWin ? 'Path' : 'PATH')

export const splitSearchPath = (value = ''): string[] => value.split(SEPARATOR)

/** Without blank entries and repetitions; each stays in its first place and spelling. */
export function dedupePathSegments(segments: readonly string[]): string[] {
  const seen = new Set<string>()
  return segments
    .map((segment) => segment.trim())
    .filter((segment) => {
      const normal = path.normalize(segment)
      const key = isWin ? normal.toLowerCase() : normal
      if (!segment || seen.has(key)) return false
      seen.add(key)
      return true
    })
}

/** Our programs come last: what the user has installed goes first. */
export function appendZentriToolDirsToPath(env: Environment): void {
  const keys = searchPathKeys(env)
  const [main = usualKey()] = keys
  const git = getBundledGitDir()
  const own = [...getBinarySearchDirs(), ...(git ? [git] : [])]
  const value = dedupePathSegments([...splitSearchPath(env[main] || env.PATH), ...own]).join(SEPARATOR)
  for (const key of keys.length > 0 ? keys : [main]) env[key] = value
  if (!isWin) env.PATH = value
}

/** The environment in which managed tools run, and go before the system's of the same name. */
export function mergeBinaryExecutionEnv(env: Environment, pathPrefixes: readonly string[] = []): Environment {
  const keys = searchPathKeys(env)
  const own = keys.flatMap((key) => splitSearchPath(env[key]))
  const value = dedupePathSegments([getBinaryShimsDir(), ...pathPrefixes, ...own]).join(SEPARATOR)
  const merged = { ...env, ...getBinaryExecutionEnv() }
  for (const key of keys) delete merged[key]
  merged[keys[0] ?? usualKey()] = value
  if (!isWin) merged.PATH = value
  return merged
}
