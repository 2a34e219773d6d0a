import { z } from 'zod'

import type { AgentSessionWorkspaceSource } from '@shared/data/agent'
import type { Trigger } from '@shared/data/job'

import { defineTool } from '../../ai/tools/toolServer'
import { application } from '../../core/application'
import { agentChannelService } from '../../data/channel/AgentChannelService'
import { agentTaskService } from '../../data/agent/AgentTaskService'
import { DEFAULT_TIMEOUT_MINUTES } from '../tasks/AgentJobsService'
import type { SessionContext } from '../settings/SessionContext'

const MOST_JOBS = 100

const text = z.string().default('')

/** Lets an agent plan what it does by itself later. */
export const createCronTool = ({ agent, session }: SessionContext) =>
  defineTool({
    name: 'cron',
    description: `Plan work for yourself that runs later, when nobody is there.

- "add" needs a \`name\`, a \`message\` (the prompt of each run, which knows nothing of this conversation) and exactly one of \`cron\`, \`every\` and \`at\`.
- "list" gives your jobs; "remove" deletes the one with \`id\`.`,
    input: z.object({
      action: z.enum(['add', 'list', 'remove']),
      name: text,
      message: text,
      cron: text.describe('Cron expression, such as "0 9 * * 1-5"'),
      every: text.describe('Time between two runs, such as "30m", "2h" or "1h30m"'),
      at: text.describe('Date and time of the only run, such as "2030-01-31T09:00"'),
      timeout_minutes: z
        .number()
        .default(0)
        .describe(
          `The longest that a run may take, after which it is cut off and counts as failed; 0 for the usual ${DEFAULT_TIMEOUT_MINUTES} minutes, which are enough for a look and a message. Give work with files, long texts or many steps 30 or more`,
        ),
      channel_ids: z
        .array(z.string())
        .optional()
        .describe('Chat channels that get the results; by default the chat in which you are talking'),
      id: text,
    }),
    async call({ action, id, name, message, timeout_minutes: timeoutMinutes, channel_ids, ...times }) {
      const jobs = application.get('AgentJobsService')
      const chat = agentChannelService.findChat(session.id)
      /** What people have planned in other chats is nothing for this one. */
      const isOfOthers = (taskId: string) =>
        chat && ![undefined, chat.chatId].includes(jobs.findChatId(taskId))
      if (action === 'list') {
        const { items } = agentTaskService.listTasks({ agentId: agent.id, limit: MOST_JOBS })
        const shown = items.filter((task) => !isOfOthers(task.id))
        return shown.length > 0 ? JSON.stringify(shown, null, 2) : 'No scheduled jobs.'
      }
      if (action === 'remove') {
        if (!id) throw new Error("'id' is required for remove")
        if (isOfOthers(id) || !(await jobs.deleteTask(agent.id, id))) throw new Error(`Job "${id}" not found`)
        return `Job "${id}" removed.`
      }
      if (!name) throw new Error("'name' is required for add")
      if (!message) throw new Error("'message' is required for add")
      const source = agentChannelService.findBySessionId(session.id)?.id
      const channelIds = channel_ids ?? (source ? [source] : [])
      const form = {
        name,
        prompt: message,
        trigger: readTrigger(times),
        workspace: toSource(session.workspace),
        ...(timeoutMinutes > 0 && { timeoutMinutes }),
        ...(channelIds.length > 0 && { channelIds }),
      }
      const task = jobs.createTask(agent.id, form, channel_ids ? undefined : chat?.chatId)
      const renamed = task.name === name ? '' : ` under the name "${task.name}", since the other was taken`
      return `Job created${renamed}:\n${JSON.stringify(task, null, 2)}`
    },
  })

const toSource = ({ type, id }: SessionContext['session']['workspace']): AgentSessionWorkspaceSource =>
  type === 'user' ? { type, workspaceId: id } : { type }

function readTrigger({ cron, every, at }: { cron: string; every: string; at: string }): Trigger {
  const given = [cron, every, at].filter(Boolean).length
  if (given === 0) throw new Error("One of 'cron', 'every', or 'at' is required")
  if (given > 1) throw new Error("Use only one of 'cron', 'every', or 'at'")
  if (cron) return { kind: 'cron', expr: cron }
  if (every) return { kind: 'interval', ms: parseDurationToMinutes(every) * 60_000 }
  const time = Date.parse(at)
  if (Number.isNaN(time)) throw new Error(`Invalid timestamp: "${at}"`)
  // It would run at once, as if somebody had asked for that.
  if (time < Date.now() - 60_000) throw new Error(`"${at}" has passed. It is ${new Date().toString()}.`)
  return { kind: 'once', at: time }
}

/** A guess at anything else would run the agent far too often, at the cost of its user. */
export function parseDurationToMinutes(text: string): number {
  const [, hours = '0', minutes = '0'] = /^(?:(\d+)\s*h)?\s*(?:(\d+)\s*m?)?$/i.exec(text.trim()) ?? []
  const total = Number(hours) * 60 + Number(minutes)
  if (total > 0) return total
  throw new Error(`Invalid duration: "${text}". Use formats like '30m', '2h', '1h30m'.`)
}
