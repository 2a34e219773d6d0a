import { CodeCli } from '../preference'
import { formatApiHost } from '../provider/apiHost'

/** Tools that append the API version to the address themselves. */
const ADDS_VERSION: readonly CodeCli[] = [CodeCli.CLAUDE_CODE, CodeCli.GEMINI_CLI]

/** Formats the address of a service or of the gateway for a tool's settings, also to compare it with the stored one. */
export function toToolAddress(cliTool: CodeCli, baseUrl: string): string {
  // "0.0.0.0" and "[::]" mean that a server listens on every address; clients can't connect to them.
  const reachable = baseUrl.trim().replace(/^(https?:\/\/)(?:0\.0\.0\.0|\[::\])(?=[:/]|$)/, '$1127.0.0.1')
  if (!ADDS_VERSION.includes(cliTool)) return formatApiHost(reachable)
  return formatApiHost(reachable, false).replace(/\/v\d+(?:alpha|beta)?$/, '')
}
