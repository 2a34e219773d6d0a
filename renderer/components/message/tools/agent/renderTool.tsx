import type { ReactNode } from 'react'

import { ToolHeader } from '../pieces/ToolHeader'
import type { AgentToolsType } from '../toolNames'
import {
  AgentTool,
  BashOutputTool,
  BashTool,
  ExitPlanModeTool,
  OtherTool,
  SearchTool,
  SkillTool,
  ToolSearchTool,
  WebFetchTool,
  WebSearchTool,
  WorkflowTool,
} from './agentViews'
import { EditedFile, EditTool, GlobTool, GrepTool, MultiEditTool, ReadTool, WriteTool } from './fileViews'
import {
  StaticMarkdown,
  TaskCreateTool,
  TaskGetTool,
  TaskListTool,
  TaskOutputTool,
  TaskStopTool,
  TaskUpdateTool,
} from './taskViews'
import { Truncated } from '../pieces/Truncated'

/** What a view has to show of a call. Everything in it is read with care: it comes from a model. */
export interface ToolViewInput {
  input: unknown
  /** Absent while the call runs, and while the user is asked whether it may. */
  output?: unknown
  hasError?: boolean
}

interface ToolViewContent {
  params?: ReactNode
  stats?: ReactNode
  /** Absent when there is nothing to open. */
  children?: ReactNode
}

export type ToolView = (call: ToolViewInput) => ToolViewContent

/** A call as a line and what opens below it. */
export interface ToolRenderItem {
  key: string
  label: ReactNode
  children?: ReactNode
}

const VIEWS: Record<AgentToolsType, ToolView> = {
  Agent: AgentTool,
  Task: AgentTool,
  Bash: BashTool,
  PowerShell: BashTool,
  BashOutput: BashOutputTool,
  Edit: EditTool,
  MultiEdit: MultiEditTool,
  NotebookEdit: ({ input, output }) => ({
    params: <EditedFile input={input} field="notebook_path" />,
    children: <Truncated output={output}>{(text) => <StaticMarkdown text={text} />}</Truncated>,
  }),
  Read: ReadTool,
  Write: WriteTool,
  Glob: GlobTool,
  Grep: GrepTool,
  Search: SearchTool,
  WebSearch: WebSearchTool,
  WebFetch: WebFetchTool,
  Skill: SkillTool,
  ExitPlanMode: ExitPlanModeTool,
  ToolSearch: ToolSearchTool,
  Workflow: WorkflowTool,
  TaskCreate: TaskCreateTool,
  TaskGet: TaskGetTool,
  TaskUpdate: TaskUpdateTool,
  TaskList: TaskListTool,
  TaskOutput: TaskOutputTool,
  TaskStop: TaskStopTool,
  TodoWrite: OtherTool,
  AskUserQuestion: OtherTool,
  ListMcpResources: OtherTool,
  ReadMcpResource: OtherTool,
  SendMessage: OtherTool,
  TeamCreate: OtherTool,
  TeamDelete: OtherTool,
  EnterWorktree: OtherTool,
  ExitWorktree: OtherTool,
}

export function renderTool(name: AgentToolsType, call: ToolViewInput): ToolRenderItem {
  const { children, ...header } = VIEWS[name](call)
  return { key: name, label: <ToolHeader toolName={name} args={call.input} {...header} />, children }
}
