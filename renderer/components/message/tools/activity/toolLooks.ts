import {
  BotIcon,
  BookOpenIcon,
  CalendarIcon,
  CircleHelpIcon,
  DatabaseIcon,
  FilePenIcon,
  FileSearchIcon,
  FileTextIcon,
  GitBranchIcon,
  GlobeIcon,
  ImageIcon,
  ListTodoIcon,
  type LucideIcon,
  MailIcon,
  MapIcon,
  SearchIcon,
  SendIcon,
  SparklesIcon,
  SquareTerminalIcon,
  TerminalIcon,
  UsersIcon,
  WorkflowIcon,
  WrenchIcon,
} from 'lucide-react'

import { getOwnToolName, isValidAgentToolsType } from '../toolNames'
import type { ToolDescriptor } from '../toolResponse'
import { getMcpToolGroupPresentation } from './mcpActivity'
import type { ActivityTarget } from './targets'
import type { ActivityVerb } from './verbs'

const ICONS: Readonly<Record<string, LucideIcon>> = {
  Skill: SparklesIcon,
  Agent: BotIcon,
  Task: BotIcon,
  Read: FileTextIcon,
  read_file: FileTextIcon,
  fs_read: FileTextIcon,
  Bash: TerminalIcon,
  PowerShell: TerminalIcon,
  BashOutput: TerminalIcon,
  Search: SearchIcon,
  Glob: FileSearchIcon,
  Grep: FileSearchIcon,
  WebSearch: GlobeIcon,
  web_search: GlobeIcon,
  WebFetch: GlobeIcon,
  web_fetch: GlobeIcon,
  kb_search: BookOpenIcon,
  kb_read: BookOpenIcon,
  Write: FilePenIcon,
  Edit: FilePenIcon,
  MultiEdit: FilePenIcon,
  NotebookEdit: FilePenIcon,
  ExitPlanMode: MapIcon,
  AskUserQuestion: CircleHelpIcon,
  TodoWrite: ListTodoIcon,
  TaskCreate: ListTodoIcon,
  TaskGet: ListTodoIcon,
  TaskUpdate: ListTodoIcon,
  TaskList: ListTodoIcon,
  TaskOutput: ListTodoIcon,
  TaskStop: ListTodoIcon,
  SendMessage: SendIcon,
  TeamCreate: UsersIcon,
  TeamDelete: UsersIcon,
  EnterWorktree: GitBranchIcon,
  ExitWorktree: GitBranchIcon,
  Workflow: WorkflowIcon,
  generate_image: ImageIcon,
}

export const getToolIcon = (toolName: string): LucideIcon => ICONS[getOwnToolName(toolName)] ?? WrenchIcon

/** The application's own tools about which a person is asked. */
const ASKING_TOOLS: ReadonlySet<string> = new Set([
  'apply_setting',
  'cli_install',
  'create_agent',
  'diagnose',
  'generate_image',
  'install_skill',
  'kb_manage',
  'move_to_trash',
  'save_attachment',
])

/** "Run command" for "Bash"; undefined for tools that bring no name for people. */
export function getToolLabelKey(toolName: string): string | undefined {
  const ownName = getOwnToolName(toolName)
  if (ownName !== toolName && ASKING_TOOLS.has(ownName)) return `message.tools.labels.${ownName}`
  if (!isValidAgentToolsType(toolName)) return undefined
  return `message.tools.labels.${toolName.charAt(0).toLowerCase()}${toolName.slice(1)}`
}

const TARGET_ICONS: Partial<Record<ActivityTarget, LucideIcon>> = {
  email: MailIcon,
  calendar: CalendarIcon,
  data: DatabaseIcon,
  imageFiles: ImageIcon,
  taskList: ListTodoIcon,
  webSearch: GlobeIcon,
  webPage: GlobeIcon,
  documentFiles: FileTextIcon,
}
const ACTION_ICONS: Partial<Record<ActivityVerb, LucideIcon>> = {
  search: FileSearchIcon,
  execute: SquareTerminalIcon,
  create: FileTextIcon,
  delete: FileTextIcon,
  modify: FileTextIcon,
}

/** For the line of a group: what the call is about. */
export function getToolContentIcon(tool: ToolDescriptor, args: unknown): LucideIcon {
  const mcp = getMcpToolGroupPresentation(tool, args)
  if (!mcp) return getToolIcon(tool.name)
  const { target, action } = mcp
  return (target && TARGET_ICONS[target]) ?? (action && ACTION_ICONS[action]) ?? SparklesIcon
}
