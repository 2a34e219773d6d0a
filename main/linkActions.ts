import { finishSignIn } from './ai/providers/oauth/OAuthRuntimeService'
import { importLinkedProvider } from './ai/providers/providerImport'
import { installLinkedServers } from './mcp/linkedServers'
import { openLinkedRoute } from './services/protocol/openLinkedRoute'
import type { LinkAction } from './services/protocol/ProtocolService'

/** What the links of our own scheme do, by their host. All others go to the page that waits for them. */
export const linkActions: Readonly<Record<string, LinkAction>> = {
  mcp: installLinkedServers,
  navigate: openLinkedRoute,
  oauth: finishSignIn,
  providers: importLinkedProvider,
}
