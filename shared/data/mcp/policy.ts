import type { McpServerRecord } from './index'

/** What a user allows the single tools of a server. */

type ToolPolicy = Pick<
  McpServerRecord,
  'disabledTools' | 'disabledAutoApproveTools' | 'installSource' | 'isTrusted'
>
interface NamedTool {
  /** As the server calls it. */
  name: string
}

/** Switched off by the user. */
export const isToolDisabled = ({ disabledTools = [] }: ToolPolicy, { name }: NamedTool): boolean =>
  disabledTools.includes(name)

/** Each of its calls asks the user; so do all tools of a server that a link has brought, until it is trusted. */
export const isMcpToolForcePromptBySource = (
  { disabledAutoApproveTools = [], installSource, isTrusted }: ToolPolicy,
  { name }: NamedTool,
): boolean => disabledAutoApproveTools.includes(name) || (installSource === 'protocol' && !isTrusted)
