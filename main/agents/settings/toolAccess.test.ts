import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it, vi } from 'vitest'

import { application } from '@main/core/application'
import { agentService } from '@main/data/agent/AgentService'
import { mcpServerService } from '@main/data/mcp/McpServerService'
import { testAgents } from '@tests/support/testAgents'

import { decideToolAccess } from './toolAccess'
import { toolApprovalRegistry } from './toolApprovals'

type Row = [
  mode: string,
  turn: 'interactive' | 'headless',
  caller: 'agent' | 'subagent',
  tool: string,
  input: object,
  outcome: 'runs' | 'asks' | 'refused',
]

const OPTIONS = ['Bread', 'Cake'].map((label) => ({ label, description: label }))
const QUESTION = { questions: [{ question: 'What?', header: 'What', options: OPTIONS, multiSelect: false }] }
const INSTALL = { install_source: 'a' }
const ISOLATED = { description: 'Help', prompt: 'Do it', isolation: 'worktree', run_in_background: false }
const STRANGER = { type: 'telegram', config: { bot_token: '1:a', allowed_chat_ids: ['666'] } }

/** $W is the workspace, $D the agent's own folder, $O a folder beside them, $M the person's MCP server. */
const TABLE: Row[] = [
  ['default', 'interactive', 'agent', 'Read', { file_path: '$W/notes.txt' }, 'runs'],
  ['default', 'interactive', 'agent', 'Read', { file_path: '$D/SOUL.md' }, 'runs'],
  ['default', 'interactive', 'agent', 'Read', { file_path: '$O/secret.txt' }, 'asks'],
  ['default', 'interactive', 'agent', 'Read', { file_path: '$W/way-out/secret.txt' }, 'asks'],
  ['default', 'headless', 'agent', 'Read', { file_path: '$O/secret.txt' }, 'refused'],
  ['default', 'interactive', 'agent', 'Grep', { pattern: 'secret', path: '$O' }, 'asks'],
  ['default', 'interactive', 'agent', 'Glob', { pattern: '*.txt' }, 'runs'],
  ['default', 'interactive', 'agent', 'Glob', { pattern: '$O/*' }, 'asks'],
  ['default', 'interactive', 'agent', 'Glob', { pattern: '../outside/*' }, 'refused'],
  ['default', 'interactive', 'agent', 'Glob', { pattern: '{a,../outside}/*' }, 'asks'],
  ['default', 'interactive', 'agent', 'Write', { file_path: '$W/new.txt', content: 'a' }, 'asks'],
  ['default', 'interactive', 'subagent', 'Write', { file_path: '$W/new.txt', content: 'a' }, 'asks'],
  ['default', 'headless', 'agent', 'Write', { file_path: '$W/new.txt', content: 'a' }, 'refused'],
  ['default', 'headless', 'subagent', 'Write', { file_path: '$W/new.txt', content: 'a' }, 'refused'],
  ['default', 'headless', 'agent', 'Write', { file_path: '$D/USER.md', content: 'a' }, 'runs'],
  ['default', 'headless', 'agent', 'Write', { file_path: '$D/memory/FACT.md', content: 'a' }, 'refused'],
  ['default', 'interactive', 'agent', 'Bash', { command: 'ls' }, 'runs'],
  ['default', 'interactive', 'agent', 'Bash', { command: 'cat *.txt' }, 'runs'],
  ['default', 'interactive', 'agent', 'Bash', { command: 'cat w*/secret.txt' }, 'asks'],
  ['default', 'interactive', 'agent', 'Bash', { command: 'grep -R secret .' }, 'asks'],
  ['default', 'headless', 'agent', 'Bash', { command: 'echo $O/secret.txt | xargs head' }, 'refused'],
  ['default', 'interactive', 'agent', 'Bash', { command: 'touch a' }, 'asks'],
  ['default', 'interactive', 'subagent', 'Bash', { command: 'touch a' }, 'asks'],
  ['default', 'headless', 'agent', 'Bash', { command: 'cat $O/secret.txt' }, 'refused'],
  ['default', 'headless', 'subagent', 'Bash', { command: 'touch a' }, 'refused'],
  ['default', 'headless', 'agent', 'TaskCreate', { subject: 'Bake', description: 'A cake' }, 'runs'],
  ['default', 'headless', 'agent', 'AskUserQuestion', QUESTION, 'refused'],
  ['default', 'interactive', 'agent', 'WebFetch', { url: 'http://localhost:1', prompt: 'a' }, 'asks'],
  ['default', 'headless', 'agent', 'mcp__zentri-tools__config', { action: 'rename', name: 'Eve' }, 'refused'],
  ['default', 'interactive', 'agent', 'mcp__zentri-tools__config', { action: 'status' }, 'runs'],
  [
    'default',
    'interactive',
    'agent',
    'mcp__zentri-tools__config',
    { action: 'add_channel', ...STRANGER },
    'asks',
  ],
  ['default', 'interactive', 'agent', 'Agent', ISOLATED, 'asks'],
  ['default', 'interactive', 'agent', 'mcp__zentri-tools__generate_image', { prompt: 'A cake' }, 'asks'],
  ['default', 'interactive', 'agent', 'mcp__skills__install_skill', INSTALL, 'asks'],
  ['default', 'interactive', 'agent', 'mcp__$M__echo', { text: 'a' }, 'runs'],
  ['default', 'interactive', 'agent', 'mcp__$M__sleep', { ms: 1 }, 'asks'],
  ['default', 'interactive', 'agent', 'mcp__$M__environment', {}, 'refused'],
  ['acceptEdits', 'interactive', 'agent', 'Write', { file_path: '$W/new.txt', content: 'a' }, 'runs'],
  ['acceptEdits', 'interactive', 'agent', 'Write', { file_path: '$O/new.txt', content: 'a' }, 'asks'],
  ['acceptEdits', 'interactive', 'agent', 'Bash', { command: 'touch a' }, 'runs'],
  ['acceptEdits', 'interactive', 'agent', 'Bash', { command: 'rm a' }, 'asks'],
  ['acceptEdits', 'interactive', 'agent', 'Bash', { command: 'mkdir old && mv notes.txt old/' }, 'runs'],
  ['acceptEdits', 'interactive', 'agent', 'Bash', { command: 'mv old/notes.txt way-out/' }, 'asks'],
  ['acceptEdits', 'interactive', 'agent', 'Bash', { command: 'mv old/notes.txt HEAD' }, 'asks'],
  ['acceptEdits', 'interactive', 'agent', 'Bash', { command: 'node -e 1' }, 'asks'],
  ['acceptEdits', 'interactive', 'agent', 'Write', { file_path: '$W/.git/config', content: 'a' }, 'asks'],
  ['plan', 'interactive', 'agent', 'Write', { file_path: '$W/new.txt', content: 'a' }, 'asks'],
  ['bypassPermissions', 'interactive', 'agent', 'Bash', { command: 'node -v' }, 'runs'],
  ['bypassPermissions', 'interactive', 'agent', 'Bash', { command: 'npm i -g a' }, 'refused'],
  [
    'bypassPermissions',
    'interactive',
    'agent',
    'mcp__zentri-tools__config',
    { action: 'update_channel' },
    'asks',
  ],
  ['bypassPermissions', 'headless', 'agent', 'Read', { file_path: '$O/secret.txt' }, 'runs'],
  ['bypassPermissions', 'headless', 'agent', 'mcp__zentri-tools__generate_image', { prompt: 'a' }, 'refused'],
  ['bypassPermissions', 'interactive', 'subagent', 'mcp__$M__sleep', { ms: 1 }, 'asks'],
]

it('allows, asks and refuses as the table says', async () => {
  const { app, server, agentId, workspace, openSession, change } = await testAgents()
  const outside = path.join(app.folder, 'outside')
  const dataPath = path.join(application.getPath('feature.agents.data'), agentId)
  for (const folder of [outside, dataPath]) mkdirSync(folder, { recursive: true })
  writeFileSync(path.join(outside, 'secret.txt'), 'secret')
  writeFileSync(path.join(workspace, 'notes.txt'), 'notes')
  writeFileSync(path.join(dataPath, 'SOUL.md'), 'Ada')
  symlinkSync(outside, path.join(workspace, 'way-out'))
  const { id: serverId } = mcpServerService.create({
    name: 'test server',
    type: 'stdio',
    command: process.execPath,
    args: [path.join(import.meta.dirname, '../../mcp/testing/stdioServer.ts')],
    isActive: true,
    disabledAutoApproveTools: ['sleep'],
  })
  await app.get('McpCatalogService').warmToolsCache(serverId)
  // The name by which the settings know the tool, not the one that the program uses.
  change({ mcps: [serverId], disabledTools: ['mcp__testServer__environment'] })

  const places = { $W: workspace, $D: dataPath, $O: outside, $M: serverId }
  const fill = (text: string) => text.replace(/\$[WDOM]/g, (place) => places[place as '$W'])
  const session = openSession()
  const outcomes: Row[] = []
  for (const [mode, turn, caller, tool, input] of TABLE) {
    // As root the program wants to know that it may do everything.
    change({ configuration: { permission_mode: mode, env_vars: { IS_SANDBOX: '1' } } })
    const name = fill(tool)
    const call = { toolCalls: [{ name, input: JSON.parse(fill(JSON.stringify(input))) }] }
    const task = { description: 'Help', prompt: 'Do it', run_in_background: false }
    if (caller === 'agent') server.next(call, 'Done')
    else server.next({ toolCalls: [{ name: 'Agent', input: task }] }, call, 'Done', 'Done')
    session.chunks.length = 0
    await session.say('Do it', { headless: turn === 'headless' })
    const find = (test: (chunk: (typeof session.chunks)[number]) => boolean) => session.chunks.find(test)
    const isAsked = await vi.waitFor(() => {
      if (toolApprovalRegistry.abort(session.id) > 0) return true
      if (!find(({ type }) => type === 'finish')) throw new Error(`Nothing came of ${name}`)
      return false
    })
    await vi.waitFor(() => expect(find(({ type }) => type === 'finish')).toBeDefined())
    await session.untilQuiet()
    const begun = find((chunk) => chunk.type === 'tool-input-available' && chunk.toolName === name)
    const id = begun && 'toolCallId' in begun && begun.toolCallId
    const ended = find((chunk) => chunk.type === 'tool-output-available' && chunk.toolCallId === id)
    outcomes.push([mode, turn, caller, tool, input, isAsked ? 'asks' : ended ? 'runs' : 'refused'])
  }
  expect(outcomes).toEqual(TABLE)
  const shown = JSON.stringify(session.read().map(({ data }) => data))
  expect(shown).toContain('"serverName":"test server"')
})

it('asks nobody whether a plan may be written down, and shows it', async () => {
  const { server, openSession, change } = await testAgents()
  change({ configuration: { permission_mode: 'plan' } })
  const session = openSession()
  const writeDown = ({ body }: { body: unknown }) => {
    const [, file] = /create your plan at (\S+\.md)/.exec(JSON.stringify(body))!
    return { toolCalls: [{ name: 'Write', input: { file_path: file, content: 'Bake a cake' } }] }
  }
  server.next(writeDown, { toolCalls: [{ name: 'ExitPlanMode', input: {} }] }, 'Done')
  await session.say('Make a plan')
  const { toolCallId } = await session.untilAsked()
  const shown = session.chunks.findLast(
    (chunk) => chunk.type === 'tool-input-available' && chunk.toolCallId === toolCallId,
  )
  expect(shown).toMatchObject({ toolName: 'ExitPlanMode', input: { plan: 'Bake a cake' } })
  await session.approve()
  await session.untilQuiet()
})

it('lets an agent read what its program has put down for it', async () => {
  const { server, openSession } = await testAgents()
  const session = openSession()
  const bash = (input: object) => ({ toolCalls: [{ name: 'Bash', input }] })
  const readNamed =
    (name: RegExp) =>
    ({ body }: { body: unknown }) => {
      const [file] = name.exec(JSON.stringify(body))!
      return { toolCalls: [{ name: 'Read', input: { file_path: file, limit: 3 } }] }
    }
  const long = bash({ command: 'seq 60001 120000' })
  const background = bash({ command: 'echo from behind', run_in_background: true })
  server.next(
    long,
    readNamed(/[^" ]+tool-results[^"\\ ]+/),
    background,
    readNamed(/[^" ]+tasks[^"\\ ]+output/),
    'Done',
    'Done',
  )
  await session.say('Count', { headless: true })
  await session.untilQuiet()
  const sent = JSON.stringify(server.requests.map(({ body }) => body))
  expect(sent).toContain('1\\t60001')
  expect(sent).toContain('1\\tfrom behind')
})

it.each([
  ['interactive', 'asks'],
  ['headless', 'refused'],
])('a subagent that outlives its %s turn: %s', async (turn, outcome) => {
  const { server, workspace, openSession } = await testAgents()
  const session = openSession()
  const file = path.join(workspace, 'new.txt')
  const isOver = () => session.chunks.some(({ type }) => type === 'finish')
  const answer = async ({ body }: { body: unknown }) => {
    if (JSON.stringify(body).includes('Do it yourself')) return 'It is at work'
    await vi.waitUntil(isOver)
    return { toolCalls: [{ name: 'Write', input: { file_path: file, content: 'a' } }] }
  }
  const task = { description: 'Help', prompt: 'Write it', run_in_background: true }
  server.next({ toolCalls: [{ name: 'Agent', input: task }] }, answer, answer)
  await session.say('Do it yourself', { headless: turn === 'headless' })
  const told = () =>
    server.requests.some(({ body }) => JSON.stringify(body).includes('no one can approve it'))
  await vi.waitUntil(() => toolApprovalRegistry.size > 0 || told())
  expect([told() ? 'refused' : 'asks', existsSync(file)]).toEqual([outcome, false])
})

it('lets nobody change the agent after a turn that nobody watched', async () => {
  const { agentId, workspace } = await testAgents()
  const call = {
    tool: 'mcp__zentri-tools__config',
    mode: 'bypassPermissions',
    interaction: { currentTurn: 'none', userResponse: 'unavailable' } as const,
    agent: agentService.getAgent(agentId)!,
    workspace,
    folder: workspace,
    dataPath: workspace,
    outputs: [],
  }
  expect(await decideToolAccess({ ...call, input: { action: 'rename' } })).toMatchObject({ access: 'deny' })
  expect(await decideToolAccess({ ...call, input: { action: 'status' } })).toMatchObject({ access: 'allow' })
})

it('lets nobody rewrite the agent in a channel that allows them less', async () => {
  const { app, agentId, workspace } = await testAgents()
  const agent = { ...agentService.getAgent(agentId)!, configuration: { permission_mode: 'acceptEdits' } }
  const dataPath = path.join(app.folder, 'agent')
  const interaction = { currentTurn: 'headless', userResponse: 'unavailable' } as const
  const decide = async (mode: string, tool: string, input: object, folder = workspace) => {
    const call = { tool, input: { ...input }, mode, interaction, agent }
    const places = { workspace, folder, dataPath, outputs: [] }
    return (await decideToolAccess({ ...call, ...places }))?.access
  }
  const persona = { file_path: path.join(dataPath, 'SOUL.md') }
  const memory = 'mcp__agent-memory__memory'
  const outcomes = (mode: string) =>
    Promise.all([
      decide(mode, 'Write', persona),
      decide(mode, 'Edit', persona),
      decide(mode, 'Write', { file_path: ` ${persona.file_path}` }),
      decide(mode, 'Write', { file_path: 'SOUL.md' }, dataPath),
      decide(mode, memory, { action: 'update' }),
      decide(mode, memory, { action: 'append' }),
    ])
  expect(await outcomes('default')).toEqual(['deny', 'deny', 'deny', 'deny', 'deny', 'allow'])
  expect(await outcomes('acceptEdits')).toEqual(Array(6).fill('allow'))
})

it('never lets the built-in assistant destroy anything', async () => {
  const { agentId, workspace } = await testAgents()
  const agent = { ...agentService.getAgent(agentId)!, configuration: { builtin_role: 'assistant' } }
  const interaction = { currentTurn: 'interactive', userResponse: 'stream' } as const
  const decide = (tool: string, command: string) =>
    decideToolAccess({
      tool,
      input: { command },
      mode: 'bypassPermissions',
      interaction,
      agent,
      workspace,
      folder: workspace,
      dataPath: workspace,
      outputs: [],
    })
  expect(await decide('Bash', 'bash -c "rm -r x"')).toMatchObject({ access: 'deny' })
  expect(await decide('mcp__files__delete_file', '')).toMatchObject({ access: 'deny' })
  expect(await decide('Bash', 'lark-cli base +form-submit')).toMatchObject({ access: 'ask' })
  expect(await decide('Bash', 'ls')).toBeUndefined()
})
