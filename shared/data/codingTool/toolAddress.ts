import { CodeCli } from '../preference'
import { formatApiHost } from '../provider/apiHost'

/** They add the version themselves. */
const ADDS_VERSION: readonly CodeCli[] = [CodeCli.CLAUDE_CODE, CodeCli.GEMINI_CLI]

/**
 * The address of a service, or of the gateway, as a tool wants it in its settings. Also the one to compare with what
 * stands there.
 */
export function toToolAddress(cliTool: CodeCli, baseUrl: string): string {
  // A server that listens everywhere can't be called by that name.
  const reachable = baseUrl.trim().replace(/^(https?:\/\/)(?:0\.0\.0\.0|\[::\])(?=[:/]|$)/, '$1127.0.0.1')
  if (!ADDS_VERSION.includes(cliTool)) return formatApiHost(reachable)
  return formatApiHost(reachable, false).replace(/\/v\d+(?:alpha|beta)?$/, '')
}
