import { mcpCallId } from '@shared/ai/toolNames'
import { useState } from 'react'

import { useMessagePartsScopeId } from '@renderer/components/message-list'
import { useIpcOn } from '@renderer/hooks/useIpcOn'

/** How far a running call has come, from 0 to 1; undefined while its server says nothing of it. */
export function useCallProgress(toolCallId: string): number | undefined {
  const callId = mcpCallId(useMessagePartsScopeId() ?? '', toolCallId)
  const [progress, setProgress] = useState<number>()
  useIpcOn('mcp.tool.call_progress', (told) => {
    if (told.callId === callId) setProgress(told.progress)
  })
  // Servers that don't know how much there is count their steps, beyond 1.
  return progress && progress < 1 ? progress : undefined
}
