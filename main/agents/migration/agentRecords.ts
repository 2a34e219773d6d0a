import path from 'node:path'

import { sanitizeAgentConfiguration } from '@shared/data/agent'
import { parseJSON } from '@shared/utils/parseJson'

import { application } from '../../core/application'
import { agentGlobalSkillService } from '../../data/agent/AgentGlobalSkillService'
import { replaceAgentLinksTx } from '../../data/agent/agentRows'
import type { Tx } from '../../data/db/connection'
import { insertWithOrderKey } from '../../data/db/orderKeys'
import { agentGlobalSkillTable, agentTable, userModelTable } from '../../data/db/schema'
import { readList, readText } from '../../data/migration/legacyValues'
import type { MigrationContext } from '../../data/migration/types'
import { LeftOut, writeEach } from '../../data/migration/writeEach'
import { ensureAgentDataDirectory } from '../dataDirectory'
import { newIdOf, type OldAgentsDatabase, readStamp, type Row } from './OldAgentsDatabase'
import { type Copying, copyFolder, copyIdentity, findChosenWorkspace, managedWorkspaceOf } from './oldFolders'

export const nameOf = ({ name }: Row): string => readText(name) ?? ''

export const copyingOf = (context: MigrationContext, share: number): Copying => ({
  progress: () => context.progress(share),
  leaveOut: (place) => context.warn('unreadable_file', place),
})

export async function writeAgents(context: MigrationContext, old: OldAgentsDatabase): Promise<void> {
  const { database, ids, warn } = context
  const models = findModels(database.getDb())
  const agents = old.readAll('agents')
  await writeEach(context, agents, {
    nameOf,
    write: (tx, agent) => {
      const id = newIdOf(agent.id)
      const [model, planModel, smallModel] = [agent.model, agent.plan_model, agent.small_model].map(
        (name) => models.get(readText(name) ?? '') ?? null,
      )
      if (agent.model && !model) warn('agent_without_model', nameOf(agent))
      const createdAt = readStamp(agent.created_at)
      insertWithOrderKey(tx, agentTable, {
        id,
        type: readText(agent.type) ?? 'claude-code',
        name: readText(agent.name) ?? 'New Agent',
        description: readText(agent.description),
        instructions: readText(agent.instructions),
        model,
        planModel,
        smallModel,
        configuration: sanitizeAgentConfiguration(parseJSON(readText(agent.configuration) ?? '')).data,
        createdAt,
        updatedAt: readStamp(agent.updated_at) ?? createdAt,
      })
      const mcps = readList(parseJSON(readText(agent.mcps) ?? ''))
      replaceAgentLinksTx(tx, id, { mcps: mcps.flatMap((server) => ids.get('mcpServer', server) ?? []) })
      ids.set('agent', String(agent.id), id)
    },
  })
  const root = application.getPath('feature.agents.data')
  for (const agent of agents) {
    const id = ids.get('agent', agent.id)
    if (!id) continue
    const oldId = String(agent.id)
    const chosen = findChosenWorkspace(oldId, agent.accessible_paths)
    // What the first folder has, the second doesn't replace.
    for (const workspace of [chosen ?? [], managedWorkspaceOf(oldId)].flat()) {
      await copyIdentity(workspace, path.join(root, id), copyingOf(context, 0))
    }
    await ensureAgentDataDirectory(root, id)
  }
}

/** Here models were named "provider:model". */
function findModels(db: Pick<Tx, 'select'>): Map<string, string> {
  const rows = db.select().from(userModelTable).all()
  return new Map(
    rows.flatMap(({ id, providerId, modelId }) => [
      [id, id] as const,
      [`${providerId}:${modelId}`, id] as const,
    ]),
  )
}

/** The start takes a skill out of the library that has no folder there. */
export async function writeSkills(
  context: MigrationContext,
  old: OldAgentsDatabase,
  folders: ReadonlyMap<string, string>,
): Promise<void> {
  const library = application.getPath('feature.agents.skills')
  const skills = old.readAll('skills')
  const idOf = new Map<unknown, string>()
  const folderOf = ({ folder_name, name }: Row) => readText(folder_name) ?? readText(name) ?? ''
  for (const skill of skills) {
    const folder = folders.get(folderOf(skill))
    if (folder) await copyFolder(folder, path.join(library, path.basename(folder)), copyingOf(context, 0))
  }
  await writeEach(context, skills, {
    nameOf,
    write: (tx, skill) => {
      const folderName = folderOf(skill)
      if (!folders.has(folderName)) throw new LeftOut('missing_file')
      const { id } = tx
        .insert(agentGlobalSkillTable)
        .values({
          id: newIdOf(skill.id),
          name: readText(skill.name) ?? folderName,
          description: readText(skill.description),
          folderName,
          source: 'local',
          // The start reads the folder, and all else that can be known of it.
          contentHash: '',
          isEnabled: Boolean(skill.is_enabled),
        })
        .returning()
        .get()
      idOf.set(skill.id, id)
    },
  })
  context.database.withWriteTx((tx) => {
    for (const { agent_id, skill_id, is_enabled } of old.readAll('agent_skills')) {
      const [agentId, skillId] = [context.ids.get('agent', agent_id), idOf.get(skill_id)]
      if (agentId && skillId) agentGlobalSkillService.upsertJoinTx(tx, agentId, skillId, is_enabled !== 0)
    }
  })
}
