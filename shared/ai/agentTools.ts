/** A tool that the program behind agents brings along. Tools of MCP servers and the application's own come on top. */

interface AgentToolDefinition {
  name: string
  /** "user": can be switched off for an agent. "disabled": no agent has it. */
  exposure: 'user' | 'always' | 'disabled'
  /** Tools without which this one is useless. */
  dependsOn?: readonly string[]
}

export const AGENT_TOOLS: readonly AgentToolDefinition[] = [
  { name: 'Read', exposure: 'user' },
  { name: 'Glob', exposure: 'user' },
  { name: 'Grep', exposure: 'user' },
  { name: 'Edit', exposure: 'user', dependsOn: ['Read'] },
  { name: 'Write', exposure: 'user' },
  { name: 'NotebookEdit', exposure: 'user', dependsOn: ['Read'] },
  { name: 'Bash', exposure: 'user' },
  { name: 'PowerShell', exposure: 'user' },
  { name: 'WebFetch', exposure: 'user' },
  { name: 'Agent', exposure: 'user' },
  { name: 'Skill', exposure: 'always' },
  { name: 'TaskStop', exposure: 'always' },
  { name: 'TaskCreate', exposure: 'always' },
  { name: 'TaskGet', exposure: 'always' },
  { name: 'TaskList', exposure: 'always' },
  { name: 'TaskUpdate', exposure: 'always' },
  { name: 'AskUserQuestion', exposure: 'always' },
  { name: 'EnterPlanMode', exposure: 'always' },
  { name: 'ExitPlanMode', exposure: 'always' },
  { name: 'EnterWorktree', exposure: 'always' },
  { name: 'ExitWorktree', exposure: 'always', dependsOn: ['EnterWorktree'] },
  { name: 'ListMcpResourcesTool', exposure: 'always' },
  { name: 'ReadMcpResourceTool', exposure: 'always', dependsOn: ['ListMcpResourcesTool'] },
  { name: 'ReportFindings', exposure: 'disabled' },
  // Starts dozens of agents at the user's cost.
  { name: 'Workflow', exposure: 'disabled' },
  // Searches through the vendor's service, whatever model the agent has.
  { name: 'WebSearch', exposure: 'disabled' },
  // These keep running after the session, where nobody sees them; scheduled tasks do their job.
  { name: 'CronCreate', exposure: 'disabled' },
  { name: 'CronDelete', exposure: 'disabled' },
  { name: 'CronList', exposure: 'disabled' },
  { name: 'ScheduleWakeup', exposure: 'disabled' },
  { name: 'Monitor', exposure: 'disabled' },
  { name: 'RemoteTrigger', exposure: 'disabled' },
  { name: 'ListAgents', exposure: 'disabled' },
  { name: 'SendMessage', exposure: 'disabled' },
]

/**
 * Names of the tools that an agent must not use: disabled ones, those the user switched off, and those that need them.
 */
export function resolveDisallowedTools(
  disabledTools: readonly string[] = [],
  isOffered: (name: string) => boolean = () => true,
): string[] {
  const blocked = new Set<string>()
  for (const { name, exposure } of AGENT_TOOLS) {
    const isTaken = exposure === 'user' && disabledTools.includes(name)
    if (exposure === 'disabled' || isTaken || !isOffered(name)) blocked.add(name)
  }
  for (let before = -1; before !== blocked.size;) {
    before = blocked.size
    for (const { name, dependsOn = [] } of AGENT_TOOLS) {
      if (dependsOn.some((other) => blocked.has(other))) blocked.add(name)
    }
  }
  for (const name of disabledTools) if (name.startsWith('mcp__')) blocked.add(name)
  return [...blocked]
}
