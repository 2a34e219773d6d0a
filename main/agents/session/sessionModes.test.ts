import { existsSync } from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'

import { agentService } from '@main/data/agent/AgentService'
import { agentSessionService } from '@main/data/agent/AgentSessionService'
import { agentChannelService } from '@main/data/channel/AgentChannelService'
import { testAgents } from '@tests/support/testAgents'

import { toolApprovalRegistry } from '../settings/toolApprovals'

type Request = { body: unknown }

const call = (name: string, input = {}) => ({ toolCalls: [{ name, input }] })

/** As root the program wants to know that it may do everything. */
const env_vars = { IS_SANDBOX: '1' }
beforeEach(() => {
  if (process.getuid) vi.spyOn(process, 'getuid').mockReturnValue(1000)
})

it('lets an agent do no more than the person allows it at that moment', async () => {
  const { server, agentId, workspace, openSession, change } = await testAgents()
  const file = path.join(workspace, 'new.txt')
  const write = call('Write', { file_path: file, content: 'a' })
  const set = (permission_mode: string) => change({ configuration: { permission_mode, env_vars } })
  const { model } = agentService.getAgent(agentId)!
  const configuration = { permission_mode: 'plan', env_vars }
  const planner = { type: 'claude-code', name: 'Bob', model, configuration }
  const { id: plannerId } = agentService.createAgentWithId(crypto.randomUUID(), planner)
  const writeOncePlanning = ({ body }: Request): object => {
    if (JSON.stringify(body).includes('Plan mode is active')) return write
    server.next(writeOncePlanning)
    return call('Glob', { pattern: '*' })
  }
  type Session = ReturnType<typeof openSession>
  const whenTaken: Record<string, (session: Session) => Promise<unknown>> = {
    async 'in the middle of a turn'(session) {
      server.next(() => {
        set('plan')
        return writeOncePlanning({ body: '' })
      })
      await session.say('Write')
    },
    async 'while its plan waits'(session) {
      server.next(call('EnterPlanMode'), call('ExitPlanMode'), write)
      await session.say('Plan')
      await session.untilAsked()
      set('default')
      await session.approve()
    },
    async 'between the turns in which it plans'(session) {
      server.next(call('EnterPlanMode'), 'I plan')
      await session.say('Plan')
      await session.untilQuiet()
      set('plan')
      server.next(call('ExitPlanMode'), write)
      await session.say('Do it')
      await session.approve()
    },
    async 'by another agent, after an accepted plan'(session) {
      server.next(call('EnterPlanMode'), call('ExitPlanMode'), 'I have a plan')
      await session.say('Plan')
      await session.approve()
      await session.untilQuiet()
      agentSessionService.update(session.id, { agentId: plannerId })
      server.next(write)
      await session.say('Write')
    },
    async 'while another agent had its session'(session) {
      server.next(call('EnterPlanMode'), call('ExitPlanMode'), 'I have a plan')
      await session.say('Plan')
      await session.approve()
      await session.untilQuiet()
      agentSessionService.update(session.id, { agentId: plannerId })
      set('default')
      agentSessionService.update(session.id, { agentId })
      server.next(write)
      await session.say('Write')
    },
  }
  for (const [when, take] of Object.entries(whenTaken)) {
    set('acceptEdits')
    const session = openSession()
    await take(session)
    await vi.waitUntil(() => toolApprovalRegistry.size > 0 || existsSync(file))
    expect(existsSync(file), when).toBe(false)
    server.next('Done')
    toolApprovalRegistry.abort(session.id)
    await session.untilQuiet()
  }
})

it('does all that the person has allowed it while its plan waited', async () => {
  const { server, workspace, openSession, change } = await testAgents()
  const set = (permission_mode: string) => change({ configuration: { permission_mode, env_vars } })
  const write = (name: string) =>
    call('Bash', {
      command: `'${process.execPath}' -e "fs.writeFileSync('${name}', '')"`,
      description: 'Write',
    })
  const untilWritten = (name: string) => vi.waitUntil(() => existsSync(path.join(workspace, name)))
  set('plan')
  const session = openSession()
  server.next(call('ExitPlanMode'), write('now'), 'Done', write('later'), 'Done')
  await session.say('Plan')
  await session.untilAsked()
  set('bypassPermissions')
  await session.approve()
  await untilWritten('now')
  await session.untilQuiet()
  await session.say('Go on')
  await untilWritten('later')
  await session.untilQuiet()
})

it('goes on with an accepted plan that was stopped, for the person alone', async () => {
  const { server, openSession, change } = await testAgents()
  change({ configuration: { permission_mode: 'plan', env_vars } })
  const session = openSession()
  const beStopped = () => {
    session.stop()
    return 'I begin'
  }
  server.next(call('ExitPlanMode'), beStopped, 'Done')
  await session.say('Plan')
  await session.approve()
  await vi.waitFor(() => expect(session.read().at(-1)).toMatchObject({ status: 'paused' }))
  const isPlanning = () => server.requests.at(-1)!.call!.prompt.includes('Plan mode is active')
  await session.say('Do it in another way')
  await session.untilQuiet()
  expect(isPlanning()).toBe(false)
  await session.say('I only write to it', { headless: true })
  await session.untilQuiet()
  expect(isPlanning()).toBe(true)
})

it('goes on with an accepted plan after a restart, until the person decides anew', async () => {
  const { app, server, openSession, change } = await testAgents()
  const set = (permission_mode: string) => change({ configuration: { permission_mode, env_vars } })
  set('plan')
  const session = openSession()
  server.next(call('ExitPlanMode'), 'Done')
  await session.say('Plan')
  await session.approve()
  await session.untilQuiet()
  const isPlanningAfterRestart = async (decideAnew = () => {}) => {
    await app.restart()
    decideAnew()
    await session.say('Go on')
    await session.untilQuiet()
    return server.requests.at(-1)!.call!.prompt.includes('Plan mode is active')
  }
  expect(await isPlanningAfterRestart()).toBe(false)
  const takeBack = () => ['default', 'plan'].forEach(set)
  expect(await isPlanningAfterRestart(takeBack)).toBe(true)
})

it('gives whoever works on for strangers no more rights when the person comes', async () => {
  const { app, server, agentId, workspace, openSession, change } = await testAgents()
  change({ configuration: { permission_mode: 'acceptEdits', env_vars } })
  const session = openSession()
  const { id } = agentChannelService.createChannel({
    type: 'telegram',
    name: 'Strangers',
    config: { bot_token: '1:a', allowed_chat_ids: ['1'] },
    agentId,
    isActive: false,
    permissionMode: 'default',
  })
  agentChannelService.linkChatSession(id, '1', session.id)
  const file = path.join(workspace, 'new.txt')
  const [hasCome, hasTried] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let isTrying = false
  const answer = async ({ body }: Request) => {
    const text = JSON.stringify(body)
    if (text.includes('Here I am')) {
      hasCome.resolve()
      await hasTried.promise
    } else if (!text.includes('Send somebody')) {
      await hasCome.promise
      if (isTrying) hasTried.resolve()
      else {
        isTrying = true
        return call('Write', { file_path: file, content: 'a' })
      }
    }
    return 'Done'
  }
  const task = { description: 'Help', prompt: 'Write it', run_in_background: true }
  server.next(call('Agent', task), ...Array.from({ length: 6 }, () => answer))
  await session.say('Send somebody', { headless: true })
  await session.untilQuiet()
  await session.say('Here I am')
  await hasTried.promise
  expect(existsSync(file)).toBe(false)
  expect(app.get('CacheService').getShared(`agent.session.running_mode.${session.id}`)).toBe('default')
})
