import type { ToolPart } from '@shared/data/message'

import { buildToolResponseFromPart, isActiveStatus, type ToolResponse } from './toolResponse'

/** A call as it stands in its message. `isRunOver`: one that looks busy was left behind. */
export function getToolResponse(part: ToolPart, partId: string, isRunOver = false): ToolResponse {
  const toolResponse = buildToolResponseFromPart(part, partId)!
  if (part.state === 'approval-requested') return { ...toolResponse, status: 'waiting' }
  return isRunOver && isActiveStatus(toolResponse.status)
    ? { ...toolResponse, status: 'cancelled' }
    : toolResponse
}
