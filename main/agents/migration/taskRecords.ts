import { AGENT_TASK_TYPE } from '@shared/data/agentTask'
import { type ChannelConfig, ChannelConfigSchema } from '@shared/data/channel'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { agentChannelService } from '../../data/channel/AgentChannelService'
import { agentChannelTable } from '../../data/db/schema'
import { jobScheduleService } from '../../data/job/JobScheduleService'
import { readList, readText } from '../../data/migration/legacyValues'
import type { MigrationContext } from '../../data/migration/types'
import { LeftOut, writeEach } from '../../data/migration/writeEach'
import { nameOf } from './agentRecords'
import { newIdOf, type OldAgentsDatabase, readStamp, type Row } from './OldAgentsDatabase'
import { buildTriggerFromV1, nameTask } from './oldTasks'

/** The bots of agents on chat platforms. */
export async function writeChannels(context: MigrationContext, old: OldAgentsDatabase): Promise<void> {
  const { ids } = context
  await writeEach(context, old.readAll('channels'), {
    nameOf,
    write: (tx, channel) => {
      const config = readConfig(channel)
      if (!config) throw new LeftOut('damaged')
      const createdAt = readStamp(channel.created_at)
      tx.insert(agentChannelTable)
        .values({
          id: newIdOf(channel.id),
          type: config.type,
          name: nameOf(channel) || config.type,
          agentId: ids.get('agent', channel.agent_id),
          sessionId: ids.get('agentSession', channel.session_id),
          workspace: { type: 'system' },
          config,
          isActive: channel.is_active !== 0,
          activeChatIds: readList(parseJSON(readText(channel.active_chat_ids) ?? '')).map(String),
          permissionMode: readText(channel.permission_mode),
          createdAt,
          updatedAt: readStamp(channel.updated_at) ?? createdAt,
        })
        .run()
    },
  })
}

function readConfig({ type, config }: Row): ChannelConfig | undefined {
  const given = parseJSON(readText(config) ?? '')
  return ChannelConfigSchema.safeParse({ ...(isRecord(given) ? given : {}), type }).data
}

/** What agents do by themselves when its time has come. */
export async function writeTasks(context: MigrationContext, old: OldAgentsDatabase): Promise<void> {
  const { database, ids, warn } = context
  const names = new Set<string>()
  const subscriptions = Map.groupBy(old.readAll('channel_task_subscriptions'), ({ task_id }) => task_id)
  const agentOfChannel = new Map(
    database
      .getDb()
      .select({ id: agentChannelTable.id, agentId: agentChannelTable.agentId })
      .from(agentChannelTable)
      .all()
      .map(({ id, agentId }) => [id, agentId]),
  )
  const tasks = old.readAll('scheduled_tasks')
  await writeEach(context, tasks, {
    nameOf,
    write: (tx, task) => {
      const agentId = ids.get('agent', task.agent_id)
      if (!agentId) throw new LeftOut('without_owner')
      const trigger = buildTriggerFromV1(task)
      if (!trigger) throw new LeftOut('without_time')
      const timeout = task.timeout_minutes
      const name = nameTask(task, names)
      const { id } = jobScheduleService.createTx(tx, {
        type: AGENT_TASK_TYPE,
        name,
        trigger,
        jobInputTemplate: {
          agentId,
          prompt: readText(task.prompt) ?? '',
          timeoutMinutes: typeof timeout === 'number' ? timeout : 2,
          workspace: { type: 'system' },
        },
        catchUpPolicy: { kind: 'skip-missed' },
        // One that has had its time would run at once.
        enabled: task.status === 'active' && !(trigger.kind === 'once' && trigger.at < Date.now()),
      })
      names.add(name)
      const channels = (subscriptions.get(task.id) ?? [])
        .map(({ channel_id }) => newIdOf(channel_id))
        .filter((channel) => agentOfChannel.get(channel) === agentId)
      agentChannelService.replaceTaskSubscriptionsTx(tx, id, channels)
    },
  })
  const ran = new Set(old.readAll('task_run_logs').map(({ task_id }) => task_id))
  for (const task of tasks) if (ran.has(task.id)) warn('without_runs', nameOf(task))
}
