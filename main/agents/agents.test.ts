import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'

import { isProcessRunning } from '@main/core/isProcessRunning'
import { agentService } from '@main/data/agent/AgentService'
import { agentSessionService } from '@main/data/agent/AgentSessionService'
import { providerService } from '@main/data/provider/ProviderService'
import { refreshShellEnv } from '@main/services/environment/shellEnvironment'
import { testAgents } from '@tests/support/testAgents'

import { claudeCodeWarmQueryManager } from './claudeCode/ClaudeCodeWarmQueryManager'
import { createAgentDataDirectory } from './dataDirectory'

const textOf = ({ data }: { data: { parts: object[] } }) =>
  data.parts.flatMap((part) => ('text' in part ? part.text : [])).join('')

it('answers, and goes on with the conversation after a restart', async () => {
  const { app, server, openSession } = await testAgents()
  const session = openSession()
  server.next('Good morning')
  await session.say('Hello, my name is Ann')
  const messages = await session.untilQuiet()
  expect(messages.map(textOf)).toEqual(['Hello, my name is Ann', 'Good morning'])
  expect(messages[1]).toMatchObject({ status: 'success', runtimeResumeToken: expect.any(String) })

  await app.restart()
  server.requests.length = 0
  server.next('Ann')
  await session.say('What is my name?')
  expect((await session.untilQuiet()).map(textOf).at(-1)).toBe('Ann')
  expect(JSON.stringify(server.requests.at(-1)!.body)).toContain('my name is Ann')
})

it('has the program ready for whoever comes back, with its tools, unless something has changed', async () => {
  const { app, server, openSession, change } = await testAgents()
  const session = openSession()
  server.next('Good morning')
  await session.say('Hello, my name is Ann')
  await session.untilQuiet()
  const programs = app.get('ClaudeCodeProcessManager')
  const spawn = vi.spyOn(programs, 'spawn')
  const leave = async () => {
    await app.get('AgentSessionRuntimeService').closeSession(session.id)
    spawn.mockClear()
    await claudeCodeWarmQueryManager.prewarmAgentSession(session.id)
    expect(spawn).toHaveBeenCalledOnce()
  }
  const comeBack = async () => {
    server.next('Gladly')
    await session.say('Go on')
    expect((await session.untilQuiet()).map(textOf).at(-1)).toBe('Gladly')
    const { body, call } = server.requests.at(-1)!
    return { said: JSON.stringify(body), tools: call!.tools }
  }

  await leave()
  const { said, tools } = await comeBack()
  expect(spawn).toHaveBeenCalledOnce()
  expect(said.includes('my name is Ann')).toBe(true)
  expect(tools).toContainEqual(expect.stringMatching(/^mcp__/))

  await leave()
  change({ instructions: 'Speak in rhymes' })
  expect((await comeBack()).said.includes('Speak in rhymes')).toBe(true)
  await vi.waitFor(() => expect(programs.count).toBe(1))

  // Who comes back earlier gets a program of their own, and a second one would not know what was said since.
  spawn.mockClear()
  const prepared = claudeCodeWarmQueryManager.prewarmAgentSession(session.id)
  claudeCodeWarmQueryManager.clear(session.id)
  await prepared
  expect(spawn).not.toHaveBeenCalled()
})

it('asks before it changes a file, and does what it may', async () => {
  const { server, workspace, openSession } = await testAgents()
  const session = openSession()
  const file = path.join(workspace, 'notes.txt')
  const write = { name: 'Write', input: { file_path: file, content: 'The sun rose at six.' } }
  server.next({ toolCalls: [write] }, 'Done')
  await session.say('Say when the sun rose')
  await session.untilAsked()
  expect(existsSync(file)).toBe(false)
  await session.approve()
  const answer = (await session.untilQuiet()).at(-1)!
  expect(textOf(answer)).toBe('Done')
  expect(readFileSync(file, 'utf8')).toBe('The sun rose at six.')
  const timed = expect.objectContaining({ kind: 'tool-execution', toolName: 'Write' })
  expect(answer.stats?.runtimeTiming?.spans).toContainEqual(timed)
})

it('asks the person a question, and hears the answer', async () => {
  const { app, server, openSession } = await testAgents()
  const session = openSession()
  const options = ['Bread', 'Cake'].map((label) => ({ label, description: label }))
  const questions = [{ question: 'What shall I bake?', header: 'Baking', options, multiSelect: false }]
  server.next({ toolCalls: [{ name: 'AskUserQuestion', input: { questions } }] }, 'Cake it is')
  await session.say('Bake something')
  const { approvalId } = await session.untilAsked()
  const updatedInput = { questions, answers: { 'What shall I bake?': 'Cake' } }
  await app
    .get('AiService')
    .respondToolApproval({ approvalId, approved: true, topicId: session.topicId, updatedInput }, null)
  expect((await session.untilQuiet()).map(textOf).at(-1)).toBe('Cake it is')
  expect(JSON.stringify(server.requests.at(-1)!.body)).toMatch(/What shall I bake\?[^]{1,20}Cake/)
})

it('hears what is said while it works, and answers it in a message of its own', async () => {
  const { server, openSession, change } = await testAgents()
  change({ configuration: { permission_mode: 'acceptEdits' } })
  const session = openSession()
  const release = Promise.withResolvers<void>()
  const first = { text: 'First I look.', toolCalls: [{ name: 'Bash', input: { command: 'ls' } }] }
  server.next(async () => {
    await release.promise
    return first
  }, 'Bread it is.')
  await session.say('Bake a cake')
  await session.say('No, bread')
  release.resolve()
  const messages = await session.untilQuiet()
  expect(messages.map(textOf)).toEqual(['Bake a cake', 'First I look.', 'No, bread', 'Bread it is.'])
  expect(JSON.stringify(server.requests.at(-1)!.body)).toContain('No, bread')
  expect(server.requests.filter(({ call }) => call)).toHaveLength(2)
})

it('leaves nothing running when the person stops it, and goes on when they ask again', async () => {
  const { server, workspace, openSession } = await testAgents()
  const session = openSession()
  const file = path.join(workspace, 'pid')
  // One that leaves its parents, as servers do.
  const command = `$(command -v setsid) sh -c 'echo $$ > ${file}; exec sleep 1000' & sleep 1000`
  server.next({ text: 'One moment.', toolCalls: [{ name: 'Bash', input: { command } }] })
  await session.say('Wait for me')
  await session.approve()
  const pid = await vi.waitFor(() => Number(readFileSync(file, 'utf8').trim() || expect.fail()))
  // Who looks at the session only now is not asked again.
  expect(session.chunks.at(-1)).toMatchObject({ type: 'tool-approval-response', approved: true })
  session.stop()
  const answer = (await session.untilQuiet())[1]!
  expect([answer.status, textOf(answer)]).toEqual(['paused', 'One moment.'])
  await vi.waitFor(() => expect(isProcessRunning(pid)).toBe(false))

  server.next('I am here')
  await session.say('And now?')
  expect((await session.untilQuiet()).map(textOf).at(-1)).toBe('I am here')
  expect(JSON.stringify(server.requests.at(-1)!.body)).toContain('Wait for me')
})

it('tells the agent with the next message what it was told and could not hear before it was stopped', async () => {
  const { app, server, openSession } = await testAgents()
  const session = openSession()
  const isAsked = () => vi.waitUntil(() => server.requests.some(({ call }) => call))
  server.next({ silent: true })
  await session.say('Tidy up')
  await isAsked()
  await session.say('No, not that folder')
  session.stop()
  await session.untilQuiet()
  await app.restart()

  server.next('I leave it alone', 'Done')
  await session.say('Go on')
  await session.untilQuiet()
  const heard = () => JSON.stringify(server.requests.at(-1)!.body)
  expect(heard()).toMatch(/No, not that folder[^]{1,20}Go on/)
  await session.say('And now?')
  await session.untilQuiet()
  expect(heard().match(/not that folder/g)).toHaveLength(1)
})

it('says by itself what has become of those whom it has sent', async () => {
  const { server, openSession } = await testAgents()
  const session = openSession()
  const release = Promise.withResolvers<void>()
  server.reply = async ({ call }) => {
    const { prompt, isToolAnswer } = call!
    if (isToolAnswer) return 'Somebody counts them.'
    if (prompt.includes('Ask somebody')) return { toolCalls: [{ name: 'Agent', input }] }
    if (prompt.includes('task-notification')) return 'There are nine.'
    await release.promise
    return 'Nine'
  }
  const input = { description: 'Count', prompt: 'Count the planets', subagent_type: 'general-purpose' }
  await session.say('Ask somebody')
  expect((await session.untilQuiet()).map(textOf).at(-1)).toBe('Somebody counts them.')
  release.resolve()
  await vi.waitFor(() => expect(session.read().map(textOf).at(-1)).toBe('There are nine.'))
  const [question, answer, report] = await session.untilQuiet()
  expect([question, answer, report].map((message) => message?.role)).toEqual([
    'user',
    'assistant',
    'assistant',
  ])
  // What they have said stands with their call, also when the answer was complete before.
  const nine = { text: 'Nine', providerMetadata: { 'claude-code': { parentToolCallId: expect.any(String) } } }
  expect(answer?.data.parts).toContainEqual(expect.objectContaining(nine))
})

it('asks a service that speaks its language without a detour, and books what it takes', async () => {
  const { server, openSession, addModel, change } = await testAgents()
  change({ model: addModel('anthropic-messages', 'claude-sonnet-4-5') })
  const session = openSession()
  server.next({ text: 'Good morning', usage: { inputTokens: 100, outputTokens: 10 } })
  await session.say('Hello')
  const [, answer] = await session.untilQuiet()
  expect(server.requests.find(({ call }) => call)).toMatchObject({
    path: '/v1/messages',
    body: { model: 'claude-sonnet-4-5' },
  })
  expect(session.read()[1]).toMatchObject({
    data: { parts: [{ text: 'Good morning' }] },
    stats: { inputTokens: 100, outputTokens: 10, contextTokens: 110 },
  })
  expect(answer!.id).toBe(session.read()[1]!.id)
})

it('says at once that the service refuses the key', async () => {
  const { server, openSession, addModel, change } = await testAgents({ keys: ['another key'] })
  const ask = async () => {
    const session = openSession()
    await session.say('Hello')
    const answer = (await session.untilQuiet()).at(-1)!
    expect(JSON.stringify(answer.data.parts)).toMatch(/refused the API key|Incorrect API key/)
    return server.requests.splice(0).length
  }
  expect(await ask()).toBe(1)
  change({ model: addModel('anthropic-messages', 'claude-sonnet-4-5') })
  // Left to itself, the program asks eleven times.
  expect(await ask()).toBeLessThan(6)
})

it('says that the service of its model is turned off, and goes on when it is on again', async () => {
  const { openSession } = await testAgents()
  const session = openSession()
  await session.say('Hello')
  await session.untilQuiet()
  providerService.update('my-openai-chat-completions', { isEnabled: false })
  await session.say('And now?')
  expect(JSON.stringify((await session.untilQuiet()).at(-1))).toContain('Mine is turned off')
  providerService.update('my-openai-chat-completions', { isEnabled: true })
  await session.say('And now?')
  expect((await session.untilQuiet()).at(-1)).toMatchObject({ status: 'success' })
})

it('begins anew when the program has lost the conversation, and shows it', async () => {
  const { app, server, openSession } = await testAgents()
  const session = openSession()
  server.next('Good morning', 'Who are you?')
  await session.say('Hello')
  await session.untilQuiet()
  await app.get('AgentSessionRuntimeService').closeSession(session.id)
  rmSync(path.join(app.folder, 'userData/Data/Claude'), { recursive: true })
  await session.say('Do you know me?')
  const messages = await session.untilQuiet()
  expect(messages.at(-1)).toMatchObject({
    status: 'success',
    data: { parts: [{ type: 'data-conversation-reset' }, { text: 'Who are you?' }] },
  })
})

it('has nothing to forget when it is set up anew before the first message', async () => {
  const { app, openSession, change } = await testAgents()
  const session = openSession()
  await app.get('AgentSessionRuntimeService').primeConnection(session.id)
  const commands = () => app.get('CacheService').getShared(`agent.session.slash_commands.${session.id}`)
  await vi.waitFor(() => expect(commands()).toBeDefined())
  change({ instructions: 'Speak in rhymes' })
  await session.say('Hello')
  expect((await session.untilQuiet()).at(-1)!.data.parts).toMatchObject([{ type: 'text' }])
})

it('shows that the agent was told to forget, and what its program says as it was laid out', async () => {
  const { app, openSession } = await testAgents()
  const session = openSession()
  const partsAfter = async (text: string) => {
    await session.say(text)
    return (await session.untilQuiet()).at(-1)?.data.parts
  }
  await partsAfter('Hello')
  expect(await partsAfter('/clear')).toMatchObject([{ type: 'data-conversation-reset' }])
  expect(await partsAfter('/usage')).toMatchObject([
    { text: expect.stringMatching(/^```\n.*\n.*\n[^]*```$/) },
  ])
  const offered = app.get('CacheService').getShared(`agent.session.slash_commands.${session.id}`)
  const names = offered?.map(({ name }) => name)
  expect(names).toContain('compact')
  expect(names).not.toContain('clear')
})

it('ends the work of sessions and agents that are deleted', async () => {
  const { app, server, agentId, openSession } = await testAgents()
  const data = path.join(app.folder, 'userData/Data/Agents')
  await createAgentDataDirectory(data, agentId)
  const [first, second] = [openSession(), openSession()]
  server.reply = { silent: true }
  await first.say('Tell me a story')
  await second.say('Me too')
  const programs = app.get('ClaudeCodeProcessManager')
  await vi.waitFor(() => expect(programs.count).toBe(2))
  agentSessionService.delete(first.id)
  await vi.waitFor(() => expect(programs.count).toBe(1))
  agentService.deleteAgent(agentId)
  await vi.waitFor(() => expect(programs.count).toBe(0))
  await vi.waitFor(() => expect(readdirSync(data)).toEqual([]))
})

it('keeps the keys of other programs from the agent and its commands', async () => {
  vi.stubEnv('ANTHROPIC_API_KEY', 'key-of-somebody-else')
  vi.stubEnv('MY_EDITOR', 'ed')
  await refreshShellEnv()
  onTestFinished(() => void refreshShellEnv())
  const { server, workspace, openSession, addModel, change } = await testAgents()
  change({ model: addModel('anthropic-messages', 'claude-sonnet-4-5') })
  const session = openSession()
  server.next({ toolCalls: [{ name: 'Bash', input: { command: 'env > variables' } }] }, 'Done')
  await session.say('Write down your environment')
  await session.approve()
  await session.untilQuiet()
  const variables = readFileSync(path.join(workspace, 'variables'), 'utf8')
  expect(variables).toContain('MY_EDITOR=ed')
  expect(variables).not.toContain('somebody-else')
  expect(JSON.stringify(server.requests)).not.toContain('somebody-else')
})

it('answers in one message after a restart that has ended a command in the background', async () => {
  const { app, server, openSession } = await testAgents()
  const session = openSession()
  const input = { command: 'sleep 1000', description: 'The web server', run_in_background: true }
  server.next({ toolCalls: [{ name: 'Bash', input }] }, 'It runs', 'It has ended')
  await session.say('Start the web server')
  await session.untilQuiet()
  await app.restart()
  await session.say('How is it?')
  const [, , , answer, ...more] = await session.untilQuiet()
  expect([textOf(answer!), more]).toEqual(['It has ended', []])
})

it('ends nothing that works on in the background for the sake of another model', async () => {
  const { app, server, openSession, addModel, change } = await testAgents()
  const session = openSession()
  const input = { command: 'sleep 1000', description: 'The web server', run_in_background: true }
  server.next({ toolCalls: [{ name: 'Bash', input }] }, 'It runs')
  await session.say('Start the web server')
  expect((await session.untilQuiet()).map(textOf).at(-1)).toBe('It runs')

  change({ model: addModel('anthropic-messages', 'claude-sonnet-4-5') })
  await session.say('How is it?')
  const answer = (await session.untilQuiet()).at(-1)!
  expect(answer).toMatchObject({ status: 'error' })
  expect(JSON.stringify(answer.data.parts)).toContain('The web server')

  const tasks = app.get('CacheService').getShared(`agent.session.background_tasks.${session.id}`)
  // Pages lead from it to the call that has begun it, and know that it outlives its turn.
  expect(tasks).toMatchObject([{ toolCallId: expect.any(String) }])
  const events = app.get('CacheService').getShared(`agent.session.task_events.${session.id}`)
  expect(events?.[tasks![0]!.id]).toMatchObject({ isBackgrounded: true })
  const stopTask = app.get('AgentSessionRuntimeService').stopBackgroundTask
  expect(await stopTask(session.id, tasks![0]!.id)).toBe(true)
  await vi.waitFor(async () => expect(await stopTask(session.id, tasks![0]!.id)).toBe(false))
  server.reply = 'I am new'
  await vi.waitFor(async () => {
    await session.say('And now?')
    expect((await session.untilQuiet()).map(textOf).at(-1)).toBe('I am new')
  })
})
