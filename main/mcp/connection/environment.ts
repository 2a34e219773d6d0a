import { isWin } from '../../core/platform'

type Environment = Record<string, string>

/** What a server's process finds: the person's own environment, with the server's variables above it. */
export function buildStdioEnvironment(
  loginShellEnv: Readonly<Environment>,
  serverEnv: Readonly<Environment> = {},
  isWindows = isWin,
): Environment {
  const all = { ...loginShellEnv, ...serverEnv }
  if (!isWindows) return all
  // There names have no case, so the search path may stand there several times.
  const isSearchPath = ([name]: [string, string]) => name.toLowerCase() === 'path'
  const searchPath =
    Object.entries(serverEnv).findLast(isSearchPath) ?? Object.entries(loginShellEnv).findLast(isSearchPath)
  const others = Object.entries(all).filter((entry) => !isSearchPath(entry))
  return { ...Object.fromEntries(others), ...(searchPath && { PATH: searchPath[1] }) }
}

/** The registry that was chosen for the server, in the words of the programs that install from one. */
export const registryEnvironment = (registryUrl: string | undefined): Environment =>
  registryUrl
    ? { npm_config_registry: registryUrl, UV_DEFAULT_INDEX: registryUrl, PIP_INDEX_URL: registryUrl }
    : {}
