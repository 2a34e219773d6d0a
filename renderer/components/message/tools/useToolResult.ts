import type { ToolOutputAddress } from '@shared/data/message'

import { ipcApi } from '@renderer/services/ipcApi'

import { useReadOnce } from './useReadOnce'

/** An output that was too large to come with its message. */
export function useToolResult(address: ToolOutputAddress | undefined) {
  const key = address && ['tool-result', address.topicId, address.messageId, address.toolCallId]
  return useReadOnce(key, () => readToolResult(address!))
}

async function readToolResult(address: ToolOutputAddress): Promise<{ output: unknown }> {
  const reply = await ipcApi.request('ai.tool.get_result', address)
  if (!reply.found) throw new Error(`Tool result is no longer available: ${address.toolCallId}`)
  return { output: reply.output }
}
