import type { Options } from '@anthropic-ai/claude-agent-sdk'
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'

import type { Agent } from '@shared/data/agent'

import { application } from '../../core/application'
import { agentGlobalSkillService } from '../../data/agent/AgentGlobalSkillService'
import { loadBuiltinAgentDefinition } from '../builtin/builtinAgents'
import { getLocalSkillsFolder, listLocalSkills } from './localSkills'
import { getPluginFolder, LIBRARY_PLUGIN, mirrorSkill, writePluginManifest } from './skillMirror'
import { linkWorkspacePlugins } from './workspacePlugins'

const WORKSPACE_PLUGIN = 'workspace'

/** The skills that an agent has switched on, and those that its folder carries, by the names of their folders. */
export async function listSessionSkills(agent: Agent, workdir: string) {
  const role = agent.configuration?.builtin_role
  const always = (role && (await loadBuiltinAgentDefinition(role))?.skills) || []
  const own = agentGlobalSkillService
    .list({ agentId: agent.id })
    .flatMap(({ isEnabled, folderName }) => (isEnabled || always.includes(folderName) ? folderName : []))
  const local = (await listLocalSkills(workdir, application.getPath('feature.agents.skills')))
    .map(({ filename }) => filename)
    .filter((filename) => !own.includes(filename))
  return { own, local }
}

/** What the agent's program must be told to offer them, and no others. */
export async function buildSessionSkills(
  agent: Agent,
  workdir: string,
): Promise<Required<Pick<Options, 'plugins' | 'skills'>>> {
  const { own, local } = await listSessionSkills(agent, workdir)
  const brought = await linkWorkspacePlugins(workdir)
  const plugins = [
    ...(own.length > 0 ? [getPluginFolder()] : []),
    ...(local.length > 0 ? [await linkWorkspaceSkills(workdir, local)] : []),
    ...brought.map(({ folder }) => folder),
  ]
  return {
    plugins: plugins.map((folder) => ({ type: 'local', path: folder, skipMcpDiscovery: true })),
    skills: [
      ...own.map((folderName) => `${LIBRARY_PLUGIN}:${folderName}`),
      ...local.map((filename) => `${WORKSPACE_PLUGIN}:${filename}`),
      ...brought.flatMap(({ skills }) => skills),
    ],
  }
}

/** The folder itself is no plugin: what else lies in it could run commands. */
async function linkWorkspaceSkills(workdir: string, filenames: readonly string[]): Promise<string> {
  const key = createHash('sha256').update(workdir).digest('hex').slice(0, 16)
  const plugin = getPluginFolder(`${WORKSPACE_PLUGIN}-${key}`)
  const root = path.join(plugin, 'skills')
  await writePluginManifest(plugin, WORKSPACE_PLUGIN)
  await fs.mkdir(root, { recursive: true })
  for (const filename of filenames) {
    await mirrorSkill(path.join(getLocalSkillsFolder(workdir), filename), path.join(root, filename))
  }
  return plugin
}
