import { app } from '@runtime'
import { isNull } from 'drizzle-orm'
import { v4 } from 'uuid'

import { agentService } from '../../agent/AgentService'
import { agentSessionService } from '../../agent/AgentSessionService'
import { assistantDataService } from '../../assistant/AssistantDataService'
import { topicService } from '../../topic/TopicService'
import { assistantTable, topicTable } from '../schema'
import { digestOf } from './digest'
import type { Seeder } from './SeedRunner'

const DEFAULT_ASSISTANT = { emoji: '🌟', prompt: '', description: '' }

const assistantName = (): string =>
  app.getLocale().toLowerCase().startsWith('zh') ? 'Vorelith 助手' : 'Vorelith Assistant'

/** So that a new user can begin to write at once. */
export class DefaultAssistantSeeder implements Seeder {
  readonly name = 'defaultAssistant'
  readonly description = 'Insert the default assistant and an empty topic for new users'
  readonly executionPolicy = 'bootstrap-only'
  readonly version = digestOf(DEFAULT_ASSISTANT)

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => {
      const assistant = tx.select().from(assistantTable).where(isNull(assistantTable.deletedAt)).get()
      const topic = tx.select().from(topicTable).where(isNull(topicTable.deletedAt)).get()
      if (assistant || topic) return
      // Without a model of its own it takes the one that the user chooses for all.
      const { id } = assistantDataService.createTx(tx, {
        ...DEFAULT_ASSISTANT,
        name: assistantName(),
        modelId: null,
      })
      topicService.createTx(tx, { assistantId: id })
    })
}

const BUILTIN_ROLE = 'assistant'

/** The agent that knows the application. Who deleted it doesn't get it back, so it is made only once. */
export class ZentriAssistantSeeder implements Seeder {
  readonly name = 'zentriAssistant'
  readonly description = 'Insert the builtin Vorelith Assistant in every agent library'
  readonly executionPolicy = 'bootstrap-only'
  readonly version = '2'

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => {
      if (agentService.findBuiltinAgentByRoleTx(tx, BUILTIN_ROLE, { includeDeleted: true })) return
      const agent = agentService.createAgentTx(tx, v4(), {
        type: 'claude-code',
        name: assistantName(),
        description: '',
        instructions: '',
        configuration: { builtin_role: BUILTIN_ROLE, avatar: '🌟', permission_mode: 'default' },
      })
      agentSessionService.createTx(tx, v4(), {
        agentId: agent.id,
        name: '',
        workspace: { type: 'system' },
      })
    })
}
