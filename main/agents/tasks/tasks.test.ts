import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it, vi } from 'vitest'

import { nullStreamListener } from '@main/ai/stream/StreamListener'
import { application } from '@main/core/application'
import { agentChannelService } from '@main/data/channel/AgentChannelService'
import { agentSessionService } from '@main/data/agent/AgentSessionService'
import { agentTaskService } from '@main/data/agent/AgentTaskService'
import { jobTable } from '@main/data/db/schema'
import { testAgents } from '@tests/support/testAgents'
import { buildAgentSessionTopicId } from '@shared/data/agent'
import type { AgentTaskForm } from '@shared/ipc/agentTask'

const EVERY_SECOND: AgentTaskForm = {
  name: 'News',
  prompt: 'What is new?',
  trigger: { kind: 'interval', ms: 1000 },
  workspace: { type: 'system' },
}

import { heartbeatIdOf } from './AgentHeartbeats'

/** The first program takes a while, and the next run does not wait for it. */
const SKIPPED = 'Skipped: the session was at work.'

async function testTasks() {
  const agents = await testAgents()
  const { app, agentId } = agents
  const logs = (taskId: string) => agentTaskService.listLogs(agentId, taskId, { limit: 50 }).items
  return {
    ...agents,
    logs,
    tasks: app.get('AgentJobsService'),
    sessions: () => agentSessionService.listByCursor({ agentId }).items,
    untilEnded: (taskId: string, count: number) =>
      vi.waitFor(() => {
        const ended = logs(taskId).filter(({ finishedAt, result }) => finishedAt && result !== SKIPPED)
        expect(ended.length).toBeGreaterThanOrEqual(count)
        return ended
      }),
  }
}

it('runs again and again in one session', async () => {
  const { agentId, tasks, sessions, server, untilEnded } = await testTasks()
  server.next('Nothing', 'Nothing yet')
  const { id } = tasks.createTask(agentId, { ...EVERY_SECOND, reuseSession: true })
  const runs = await untilEnded(id, 2)
  await tasks.pauseTask(agentId, id)
  expect(runs.slice(-2).map(({ result }) => result)).toEqual(['Nothing yet', 'Nothing'])
  expect(sessions()).toHaveLength(1)
  // Another place asks for another session.
  tasks.updateTask(agentId, id, { name: 'Old news' })
  expect(agentSessionService.getByTaskScheduleId(id)).not.toBeNull()
  tasks.updateTask(agentId, id, { reuseSession: false })
  expect(agentSessionService.getByTaskScheduleId(id)).toBeNull()
})

it('stops at its limit, and pauses itself when it fails each time', async () => {
  const { agentId, tasks, server, untilEnded } = await testTasks()
  server.next({ silent: true }, { silent: true }, { silent: true })
  const { id } = tasks.createTask(agentId, { ...EVERY_SECOND, timeoutMinutes: 0.02 })
  const runs = await untilEnded(id, 3)
  expect(runs.map(({ error }) => error)).toEqual(runs.map(() => 'Task timed out after 0.02 minute(s)'))
  await vi.waitFor(() => expect(agentTaskService.getTask(agentId, id)?.enabled).toBe(false))
})

it('is switched off after its only run, and on again with another time', async () => {
  const { agentId, tasks, untilEnded } = await testTasks()
  const at = Date.now() - 1
  const { id } = tasks.createTask(agentId, { ...EVERY_SECOND, trigger: { kind: 'once', at } })
  const [run] = await untilEnded(id, 1)
  expect(agentSessionService.getById(run!.sessionId!).name).toMatch(/^\w+ \d+, \d+:\d.* · News$/)
  expect(agentTaskService.getTask(agentId, id)?.enabled).toBe(false)
  const next = tasks.updateTask(agentId, id, { trigger: { kind: 'once', at: at + 3_600_000 } })
  expect(next?.enabled).toBe(true)
})

it('does not pause itself because the program was quit while it ran', async () => {
  const { agentId, tasks, server, untilEnded, app } = await testTasks()
  server.reply = { silent: true }
  const { id } = tasks.createTask(agentId, {
    ...EVERY_SECOND,
    trigger: { kind: 'once', at: Date.now() + 3_600_000 },
  })
  for (let run = 0; run < 3; run += 1) await tasks.runTask(agentId, id)
  await vi.waitFor(() => expect(server.requests.length).toBeGreaterThanOrEqual(3))
  const quitting = vi.spyOn(application, 'isQuitting', 'get').mockReturnValue(true)
  await app.restart(async () => quitting.mockRestore())
  const runs = await untilEnded(id, 3)
  expect(runs.map(({ status }) => status)).toEqual(['failed', 'failed', 'failed'])
  expect(agentTaskService.getTask(agentId, id)?.enabled).toBe(true)
})

it('pauses itself when the program has crashed in each of its runs', async () => {
  const { agentId, tasks, app } = await testTasks()
  const { id } = tasks.createTask(agentId, {
    ...EVERY_SECOND,
    trigger: { kind: 'once', at: Date.now() + 3_600_000 },
  })
  app.get('JobManager').pause()
  for (let run = 0; run < 3; run += 1) await tasks.runTask(agentId, id)
  app.get('DbService').getDb().update(jobTable).set({ status: 'running' }).run()
  await app.restart()
  await vi.waitFor(() => expect(agentTaskService.getTask(agentId, id)?.enabled).toBe(false))
})

it('says when it wanted to do what nobody was there to allow', async () => {
  const { tasks, agentId, server, untilEnded } = await testTasks()
  const write = { name: 'Write', input: { file_path: 'report.txt', content: 'All is well' } }
  server.next({ toolCalls: [write] }, 'I could not write it', 'Nothing to do')
  const { id, name } = tasks.createTask(agentId, {
    ...EVERY_SECOND,
    trigger: { kind: 'once', at: Date.now() + 100 },
  })
  expect(await untilEnded(id, 1)).toMatchObject([{ status: 'completed', hasRefusedCalls: true }])
  expect(JSON.stringify(server.requests.at(-1)!.body)).toContain(
    "can't be asked in a channel or a scheduled turn",
  )

  const other = tasks.createTask(agentId, {
    ...EVERY_SECOND,
    trigger: { kind: 'once', at: Date.now() + 100 },
  })
  expect([name, other.name]).toEqual(['News', 'News (2)'])
  expect(tasks.updateTask(agentId, other.id, { name: 'News' })?.name).toBe('News (2)')
  expect((await untilEnded(other.id, 1))[0]).not.toHaveProperty('hasRefusedCalls')
})

it('does not begin any more once it is deleted', async () => {
  const { agentId, tasks, app } = await testTasks()
  const { id } = tasks.createTask(agentId, { ...EVERY_SECOND, trigger: { kind: 'interval', ms: 3_600_000 } })
  const hold = app.get('JobManager').pause()
  await tasks.runTask(agentId, id)
  await tasks.deleteTask(agentId, id)
  hold.dispose()
  expect(app.get('JobManager').list()).toMatchObject([{ status: 'cancelled' }])
})

it('says that its folder is gone', async () => {
  const { agentId, tasks, untilEnded } = await testTasks()
  const workspace = { type: 'user', workspaceId: crypto.randomUUID() } as const
  const { id } = tasks.createTask(agentId, { ...EVERY_SECOND, workspace })
  expect((await untilEnded(id, 1))[0]?.error).toContain('The folder of this task was deleted')
})

it('leaves a session alone that is at work', async () => {
  const { agentId, tasks, server, untilEnded, app, logs } = await testTasks()
  const { id } = tasks.createTask(agentId, {
    ...EVERY_SECOND,
    trigger: { kind: 'once', at: Date.now() + 3_600_000 },
    reuseSession: true,
  })
  server.next('First', { silent: true })
  await tasks.runTask(agentId, id)
  await untilEnded(id, 1)
  const session = agentSessionService.getByTaskScheduleId(id)!
  await app.get('AiStreamManager').dispatch(nullStreamListener, {
    topicId: buildAgentSessionTopicId(session.id),
    trigger: 'submit-message',
    userMessageParts: [{ type: 'text', text: 'A person asks' }],
  })
  await tasks.runTask(agentId, id)
  await vi.waitFor(() => expect(logs(id)[0]).toMatchObject({ status: 'completed', result: SKIPPED }))
})

it('does what the heartbeat file says, once a person wants it, and not where strangers write', async () => {
  const { app, agentId, change, openSession, workspace, server } = await testTasks()
  const session = openSession()
  const { id: channelId } = agentChannelService.createChannel({
    type: 'telegram',
    name: 'Strangers',
    agentId,
    isActive: false,
    config: { bot_token: 'a', allowed_chat_ids: ['1'] },
  })
  agentChannelService.linkChatSession(channelId, '1', openSession().id)
  writeFileSync(path.join(workspace, 'HEARTBEAT.md'), 'Water the plants')
  const beat = () => app.get('SchedulerService').triggerNow(heartbeatIdOf(agentId))
  expect(await beat()).toBe(false)
  change({ configuration: { heartbeat_enabled: true } })
  server.next('Watered')
  expect(await beat()).toBe(true)
  await session.untilQuiet()
  expect(session.read().map(({ searchableText }) => searchableText)).toEqual(['Water the plants', 'Watered'])
})
