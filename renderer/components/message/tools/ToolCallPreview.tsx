import { isRecord } from '@shared/utils/isRecord'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'

import { withoutLongBlanks } from '../code/directionMarks'
import { getText } from './agent/fields'
import { renderTool } from './agent/renderTool'
import { Sections } from './pieces/Section'
import { toArgs, ToolArgsTable } from './pieces/ToolArgsTable'
import { type AgentToolsType, isValidAgentToolsType } from './toolNames'
import type { ToolResponse } from './toolResponse'
import { useCallName } from './useCallName'

/** What a tool is about to do, in full: what isn't shown can't be consented to. */
export function ToolCallPreview({ toolResponse }: { toolResponse: ToolResponse }) {
  const { tool, arguments: input } = toolResponse
  const { getToolName } = useCallName()
  return (
    <>
      <div data-ui="chat.permission-preview-header" className="px-3 text-sm">
        <div className="truncate font-medium">{getToolName(toolResponse)}</div>
        {tool.description && <p className="line-clamp-2 text-xs text-muted-foreground">{tool.description}</p>}
      </div>
      <div
        className={cn(
          // The answers below stay in sight in a low window, too; and two scrollbars beside each other would be one too many.
          'max-h-(--room) overflow-x-hidden overflow-y-auto px-3 text-sm [&_.code-viewer]:max-h-[calc(var(--room)-3rem)]!',
          // A plan is there to be read.
          tool.name === 'ExitPlanMode' ? '[--room:min(50vh,100vh-22rem)]' : '[--room:min(15rem,100vh-22rem)]',
        )}
      >
        <CallBody tool={tool} input={input} />
      </div>
    </>
  )
}

/** What these tools are given is said above their view: the file, or what the command is for. */
const SUBJECTS: Partial<Record<AgentToolsType, string>> = {
  Bash: 'description',
  PowerShell: 'description',
  Edit: 'file_path',
  MultiEdit: 'file_path',
  Write: 'file_path',
}

/** What the views of these tools show in full; everything else that a tool is given stands in a table. */
const VIEWED_ARGUMENTS: Partial<Record<AgentToolsType, readonly string[]>> = {
  Bash: ['command'],
  PowerShell: ['command'],
  Edit: ['old_string', 'new_string'],
  MultiEdit: ['edits'],
  Write: ['content'],
  // The plan is the content of the file.
  ExitPlanMode: ['plan', 'planFilePath'],
}

function CallBody({ tool, input }: { tool: ToolResponse['tool']; input: unknown }) {
  const { t } = useTranslation()
  const viewed = isValidAgentToolsType(tool.name) ? VIEWED_ARGUMENTS[tool.name] : undefined
  const subject = SUBJECTS[tool.name as AgentToolsType]
  const about = subject && getText(input, subject)
  const shown = about ? [subject, ...viewed!] : viewed
  // A switch of theirs that is off does nothing.
  const args =
    shown && isRecord(input)
      ? Object.fromEntries(
          Object.entries(input).filter(([name, value]) => !shown.includes(name) && value !== false),
        )
      : toArgs(input)
  const hasArgs = args !== undefined && Object.keys(args).length > 0
  return (
    <Sections>
      {about && <p className="text-xs wrap-anywhere text-muted-foreground">{withoutLongBlanks(about)}</p>}
      {hasArgs && <ToolArgsTable args={args} title={t('message.tools.sections.input')} />}
      {viewed && renderTool(tool.name as AgentToolsType, { input }).children}
      {!hasArgs && !viewed && <p className="text-xs text-muted-foreground">{t('message.tools.noData')}</p>}
    </Sections>
  )
}
