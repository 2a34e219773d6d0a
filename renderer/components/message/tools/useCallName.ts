import { useTranslation } from 'react-i18next'

import { useMcpServerTitle } from '@renderer/hooks/mcpServers'

import { getToolLabelKey } from './activity/toolLooks'
import { getText } from './agent/fields'
import { getToolDisplayName } from './agent/UnknownTool'
import { getCallName as getNameForModel, type ToolResponse } from './toolResponse'

/** Says which tool is called, and in one line what it is to do. */
export function useCallName() {
  const { t } = useTranslation()
  const getServerTitle = useMcpServerTitle()
  const getToolName = ({ tool }: ToolResponse): string => {
    const labelKey = getToolLabelKey(getNameForModel(tool))
    if (labelKey) return t(labelKey)
    if (tool.type !== 'mcp') return getToolDisplayName(tool.name)
    return `${getServerTitle(tool.serverName ?? '')} : ${tool.name}`
  }
  const getCallName = (call: ToolResponse): string => {
    const subject = SUBJECTS.map((name) => getText(call.arguments, name)).find(Boolean)
    return [getToolName(call), subject].filter(Boolean).join(': ')
  }
  return { getToolName, getCallName }
}

const SUBJECTS = ['command', 'file_path', 'notebook_path', 'path', 'url']
