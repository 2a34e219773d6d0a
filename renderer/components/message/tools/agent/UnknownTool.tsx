import { parseFunctionCallToolName } from '@shared/ai/toolNames'
import { useTranslation } from 'react-i18next'

import { getReadableToolActivity } from '../activity/toolActivity'
import { getToolLabelKey } from '../activity/toolLooks'
import { isMcpToolResult, getMcpImages } from '../outputMetadata'
import { Sections } from '../pieces/Section'
import { toArgs, ToolArgsTable } from '../pieces/ToolArgsTable'
import { getToolDescription, ToolHeader } from '../pieces/ToolHeader'
import { getOwnToolName } from '../toolNames'
import { toText } from '../toolOutputs'
import type { ToolRenderItem, ToolViewInput } from './renderTool'

/** A tool that nobody has made a view for: what it was given, and what it answered. */
export const renderUnknownTool = (toolName: string, call: ToolViewInput): ToolRenderItem => ({
  key: 'unknown-tool',
  label: <UnknownToolHeader toolName={toolName} input={call.input} />,
  children: <UnknownToolBody {...call} />,
})

/** "read_file" for "mcp__files__read_file" */
export const getToolDisplayName = (toolName: string): string =>
  parseFunctionCallToolName(toolName)?.toolPart ?? toolName

function UnknownToolHeader({ toolName, input }: { toolName: string; input: unknown }) {
  const { t } = useTranslation()
  const displayName = getToolDisplayName(toolName)
  const isMcp = toolName.startsWith('mcp__') && getOwnToolName(toolName) === toolName
  const labelKey = getToolLabelKey(toolName)
  const isKnown = getReadableToolActivity(toolName, input, false, t) !== undefined
  return (
    <ToolHeader
      toolName={getOwnToolName(toolName)}
      args={input}
      label={isMcp ? `${t('message.tools.labels.mcpServerTool')} ${displayName}` : labelKey && t(labelKey)}
      params={isMcp || isKnown ? undefined : (getToolDescription(input) ?? t('message.tools.labels.tool'))}
    />
  )
}

function UnknownToolBody({ input, output }: ToolViewInput) {
  const { t } = useTranslation()
  const result = isMcpToolResult(output) ? output : undefined
  const images = result ? getMcpImages(result) : []
  const text = result && toText(result)
  const given = toArgs(input)
  const answered = result ? (text ? { value: text } : undefined) : toArgs(output)
  const title = t('message.tools.sections.output')
  return (
    <Sections data-ui="chat.unknown-tool">
      <ToolArgsTable args={given} title={t('message.tools.sections.input')} />
      <ToolArgsTable args={answered} title={title} />
      {images.map((src, index) => (
        <img key={index} src={src} alt={title} className="max-w-[300px] rounded-lg" />
      ))}
      {!given && !answered && images.length === 0 && (
        <p className="text-xs text-muted-foreground">{t('message.tools.noData')}</p>
      )}
    </Sections>
  )
}
