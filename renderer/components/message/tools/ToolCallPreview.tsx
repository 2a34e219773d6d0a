import { useTranslation } from 'react-i18next'

import { renderTool } from './agent/renderTool'
import { getToolDisplayName, renderUnknownTool } from './agent/UnknownTool'
import { getToolLabelKey } from './activity/toolLooks'
import { toArgs, ToolArgsTable } from './pieces/ToolArgsTable'
import { isValidAgentToolsType } from './toolNames'
import type { ToolResponse } from './toolResponse'

/** What a tool is about to do, in full: what isn't shown can't be consented to. */
export function ToolCallPreview({
  toolResponse: { tool, arguments: input },
}: {
  toolResponse: ToolResponse
}) {
  const { t } = useTranslation()
  const labelKey = getToolLabelKey(tool.name)
  const name = tool.type === 'mcp' ? `${tool.serverName} : ${tool.name}` : getToolDisplayName(tool.name)
  return (
    <>
      <div data-ui="chat.permission-preview-header" className="px-3 text-sm">
        <div className="truncate font-medium">{labelKey ? t(labelKey) : name}</div>
        {tool.description && <p className="line-clamp-2 text-xs text-muted-foreground">{tool.description}</p>}
      </div>
      <div tabIndex={0} className="max-h-60 overflow-x-hidden overflow-y-auto px-3 text-sm">
        <CallBody tool={tool} input={input} />
      </div>
    </>
  )
}

function CallBody({ tool, input }: { tool: ToolResponse['tool']; input: unknown }) {
  const { t } = useTranslation()
  if (tool.type !== 'mcp') {
    return isValidAgentToolsType(tool.name)
      ? renderTool(tool.name, { input }).children
      : renderUnknownTool(tool.name, { input }).children
  }
  const args = toArgs(input)
  return args && Object.keys(args).length > 0 ? (
    <ToolArgsTable args={args} title={t('message.tools.sections.input')} />
  ) : (
    <p className="text-xs text-muted-foreground">{t('message.tools.noData')}</p>
  )
}
