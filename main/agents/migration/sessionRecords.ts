import type { MessageSnapshot } from '@shared/data/message'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'
import { isClaudeCodeProviderId } from '@shared/data/provider'

import { application } from '../../core/application'
import { isThere } from '../../core/fs'
import { findAgentRow } from '../../data/agent/agentRows'
import { insertSessionMessageTx } from '../../data/agent/AgentSessionMessageService'
import { agentWorkspaceService, AgentWorkspaceService } from '../../data/agent/AgentWorkspaceService'
import { insertWithOrderKey } from '../../data/db/orderKeys'
import { agentSessionTable } from '../../data/db/schema'
import { readText } from '../../data/migration/legacyValues'
import type { MigrationContext } from '../../data/migration/types'
import { LeftOut, writeEach, writeTogether } from '../../data/migration/writeEach'
import { measureTree } from '../../services/userData/relocation/copyTree'
import { copyingOf, nameOf } from './agentRecords'
import { newIdOf, type OldAgentsDatabase, readStamp } from './OldAgentsDatabase'
import { copyTranscript, copyWork, findChosenWorkspace, managedWorkspaceOf } from './oldFolders'
import { normalizeLegacySessionMessage, readResumeToken } from './oldSessionMessages'

interface Session {
  id: string
  oldId: unknown
  name: string
  agentId: string
  /** Where it works now. */
  workspace: string
  /** The folder that it shared with all other sessions of its agent. Today each has one of its own. */
  sharedWorkspace: string | undefined
  createdAt: number
  updatedAt: number
}

/** Sessions with all that was said in them, the files of their work, and what the agents' program remembers of it. */
export async function writeSessions(
  context: MigrationContext,
  old: OldAgentsDatabase,
  transcripts: ReadonlyMap<string, string>,
): Promise<void> {
  const sessions = await writeRows(context, old)
  const messages = old.listMessages()
  for (const [index, session] of sessions.entries()) {
    const copying = copyingOf(context, index / sessions.length)
    const numbers = messages.get(session.oldId) ?? []
    messages.delete(session.oldId)
    const tokens = await writeMessages(context, session, { old, numbers, ...copying })
    // There the program remembers what it did in the person's home folder, where nothing is written.
    if (tokens.size > 0 && isOnOwnAccount(context, session.agentId)) {
      context.warn('begins_anew', session.name)
      continue
    }
    for (const token of tokens) {
      const transcript = transcripts.get(token)
      if (transcript && !(await copyTranscript(transcript, session.workspace, copying))) {
        context.warn('begins_anew', session.name)
      }
    }
  }
  for (const numbers of messages.values()) for (const _ of numbers) context.skip('without_owner', '')
  await copyWorkspaces(context, sessions)
}

function isOnOwnAccount({ database }: MigrationContext, agentId: string): boolean {
  const model = findAgentRow(database.getDb(), agentId)?.model
  return isUniqueModelId(model) && isClaudeCodeProviderId(parseUniqueModelId(model).providerId)
}

async function writeRows(context: MigrationContext, old: OldAgentsDatabase): Promise<Session[]> {
  const { database, ids } = context
  const workspaces = new AgentWorkspaceService(database)
  const agents = new Map(old.readAll('agents').map((agent) => [agent.id, agent]))
  const written: Session[] = []
  await writeEach(context, old.readAll('sessions'), {
    nameOf,
    write: (tx, session) => {
      const agentId = ids.get('agent', session.agent_id)
      if (!agentId) throw new LeftOut('without_owner')
      const id = newIdOf(session.id)
      const oldAgentId = String(session.agent_id)
      const createdAt = readStamp(session.created_at) ?? Date.now()
      const updatedAt = readStamp(session.updated_at) ?? createdAt
      const chosen = findChosenWorkspace(
        oldAgentId,
        session.accessible_paths,
        agents.get(session.agent_id)?.accessible_paths,
      )
      const workspace = chosen
        ? workspaces.findOrCreateByPath(chosen)
        : agentWorkspaceService.createSystemWorkspaceForSessionTx(tx, { sessionId: id, createdAt })
      const name = nameOf(session)
      const description = readText(session.description)
      insertWithOrderKey(tx, agentSessionTable, {
        id,
        agentId,
        name,
        description,
        workspaceId: workspace.id,
        createdAt,
        updatedAt,
      })
      ids.set('agentSession', String(session.id), id)
      const sharedWorkspace = chosen ? undefined : managedWorkspaceOf(oldAgentId)
      const place = { workspace: workspace.path, sharedWorkspace }
      written.push({ id, oldId: session.id, name, agentId, ...place, createdAt, updatedAt })
    },
  })
  return written
}

// ---- messages -------------------------------------------------------------------------------------------------

const BATCH_SIZE = 200

interface SessionMessages {
  old: OldAgentsDatabase
  numbers: readonly number[]
  progress: () => Promise<void>
}

/** Answers by which tokens the agents' program knows the session. */
async function writeMessages(
  context: MigrationContext,
  session: Session,
  { old, numbers, progress }: SessionMessages,
): Promise<Set<string>> {
  const { database } = context
  const store = { database, filesFolder: application.getPath('feature.files.data') }
  const author = authorOf(context, session.agentId)
  const tokens = new Set<string>()
  let time = session.createdAt
  for (let from = 0; from < numbers.length; from += BATCH_SIZE) {
    const rows: Parameters<typeof insertSessionMessageTx>[1][] = []
    for (const message of old.readMessages(numbers.slice(from, from + BATCH_SIZE))) {
      const content = await normalizeLegacySessionMessage(message, author, store)
      // Messages are read by their times, and many were kept by the second.
      time = Math.max(readStamp(message.created_at) ?? 0, time + 1)
      const runtimeResumeToken = readResumeToken(message)
      if (runtimeResumeToken) tokens.add(runtimeResumeToken)
      rows.push({ ...content, sessionId: session.id, runtimeResumeToken, createdAt: time, updatedAt: time })
    }
    writeTogether(context, rows, { nameOf: () => session.name, write: insertSessionMessageTx })
    await progress()
  }
  return tokens
}

function authorOf({ database }: MigrationContext, agentId: string): Omit<MessageSnapshot, 'model'> {
  const agent = findAgentRow(database.getDb(), agentId)
  const avatar = agent?.configuration?.avatar
  return { id: agentId, name: agent?.name, ...(typeof avatar === 'string' && avatar && { emoji: avatar }) }
}

// ---- files ----------------------------------------------------------------------------------------------------

/** How much all copies of a folder may take together, in bytes. */
const MOST_COPIED = 500 * 1024 * 1024

/** Each session gets its own copy; of large folders only the one in which the agent worked last. */
async function copyWorkspaces(context: MigrationContext, sessions: readonly Session[]): Promise<void> {
  const sharing = Map.groupBy(sessions, ({ sharedWorkspace }) => sharedWorkspace)
  sharing.delete(undefined)
  for (const [shared, all] of sharing) {
    if (!shared || !isThere(shared)) continue
    const newestFirst = all.toSorted((a, b) => b.updatedAt - a.updatedAt)
    // What can't be measured, since the person may not look into all of it, counts as large.
    const size = all.length > 1 ? await measureTree(shared).catch(() => Infinity) : 0
    const isLarge = size * all.length > MOST_COPIED
    for (const { workspace } of isLarge ? newestFirst.slice(0, 1) : newestFirst) {
      await copyWork(shared, workspace, copyingOf(context, 1))
    }
    if (isLarge) for (const { name } of newestFirst.slice(1)) context.warn('without_work', name)
  }
}
