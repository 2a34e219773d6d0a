import { ImageBlock } from '../../parts/files'
import { AgentExecutionTimeline } from '../agent/AgentExecutionTimeline'
import { getMcpImages, isMcpToolResult } from '../outputMetadata'
import type { ToolResponse } from '../toolResponse'

/** An agent connects itself to a channel, for which the user has to scan a code. */
export function MessageChannelConfigTool({ toolResponse }: { toolResponse: ToolResponse }) {
  const { response } = toolResponse
  const images = isMcpToolResult(response) ? getMcpImages(response) : []
  if (!isMcpToolResult(response) || images.length === 0) {
    return <AgentExecutionTimeline toolResponse={toolResponse} />
  }
  const content = response.content.filter(({ type }) => type !== 'image')
  return (
    <div data-ui="chat.message-channel-config-tool" className="flex flex-col gap-2">
      <AgentExecutionTimeline toolResponse={{ ...toolResponse, response: { ...response, content } }} />
      <ImageBlock images={images} isSingle={images.length === 1} />
    </div>
  )
}
