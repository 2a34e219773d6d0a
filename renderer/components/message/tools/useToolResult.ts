import type { ToolOutputAddress } from '@shared/data/message'
import { useMemo } from 'react'

import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

/** An output that was too large to come with its message. */
export function useToolResult(address: ToolOutputAddress | undefined) {
  const query = { enabled: address !== undefined, freshFor: Infinity }
  const { data: reply, error } = useIpcQuery('ai.tool.get_result', address!, query)
  const id = address?.toolCallId
  const isGone = reply?.found === false
  const failure = useMemo(
    () => (isGone ? new Error(`Tool result is no longer available: ${id}`) : error),
    [isGone, id, error],
  )
  return { data: reply?.found ? reply : undefined, error: failure }
}
