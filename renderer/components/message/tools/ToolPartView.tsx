import type { ToolPart } from '@shared/data/message'
import { useMemo } from 'react'

import type { PartViewProps } from '../parts/types'
import { MessageTools } from './MessageTools'
import { getToolResponse } from './partResponses'

/** A call of a tool in a message. */
export function ToolPartView({ part, partId, options: { settleActiveTools } }: PartViewProps<ToolPart>) {
  const toolResponse = useMemo(
    () => getToolResponse(part, partId, settleActiveTools),
    [part, partId, settleActiveTools],
  )
  return <MessageTools toolResponse={toolResponse} />
}
