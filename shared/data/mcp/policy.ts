import type { McpServerRecord } from './index'

/** The fields of a server that say which of its tools may be used, and which need approval. */

type ToolPolicy = Pick<
  McpServerRecord,
  'disabledTools' | 'disabledAutoApproveTools' | 'installSource' | 'isTrusted'
>
interface NamedTool {
  /** The name that its server gives it. */
  name: string
}

export const isToolDisabled = ({ disabledTools = [] }: ToolPolicy, { name }: NamedTool): boolean =>
  disabledTools.includes(name)

/**
 * Whether each call of a tool needs the user's approval. All tools of a server added by a link do, until it is trusted.
 */
export const isMcpToolForcePromptBySource = (
  { disabledAutoApproveTools = [], installSource, isTrusted }: ToolPolicy,
  { name }: NamedTool,
): boolean => disabledAutoApproveTools.includes(name) || (installSource === 'protocol' && !isTrusted)
