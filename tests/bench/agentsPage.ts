import type { Agent, AgentSession, AgentSessionMessage } from '@shared/data/agent'
import type { IpcReply } from '@shared/ipc/IpcError'

import { startModelServer } from '../modelServer'
import { addProvider } from '../support/addProvider'
import { askDataApi } from '../support/askDataApi'
import { measureOpening, openConversation } from '../support/openConversation'
import { readPageTasks } from '../support/pageTasks'
import { startApp } from '../support/startApp'
import type { Benchmark } from './types'

const CALLS = 2000
const CALLS_A_TURN = 50
const WATCHED_MS = 8000
const LINES = 2000

const server = await startModelServer({
  reply: { text: 'Some **bold** words, and `code`, until the line is full.\n\n'.repeat(LINES), pace: 20 },
})
const app = await startApp()
process.once('exit', () => process.kill(app.pid))
const { page } = app
const ask = <Answer>(method: string, path: string, body?: unknown): Promise<Answer> =>
  askDataApi(page, method, path, body)

await addProvider(page, server.url)
await page.evaluate(() => window.api.preference.set('topic.naming.enabled', false))
const agent = await page.evaluate(
  () =>
    window.api.ipcApi.request('ai.agent.create', {
      type: 'claude-code',
      name: 'Worker',
      model: 'mine::gpt-4o',
    }) as Promise<IpcReply<Agent>>,
)
if (!agent.ok || !agent.data) throw new Error('No agent')

const agentId = agent.data.id
const newSession = (name: string) =>
  ask<AgentSession>('POST', '/agent-sessions', {
    agentId,
    name,
    workspace: { type: 'system' },
  })

/** As an agent works that reads, runs and writes, with a word in between. */
function callOf(number: number) {
  const file_path = `/home/me/part${number}.ts`
  const [toolName, input, output] = [
    ['Read', { file_path }, 'export const answer = 42\n'.repeat(40)],
    ['Bash', { command: `npm test -- part${number}` }, 'ok\n'.repeat(30)],
    ['Edit', { file_path, old_string: 'answer = 42', new_string: 'answer = 43' }, 'Done'],
    ['TaskUpdate', { taskId: String(number % 20), status: 'completed' }, 'Done'],
  ][number % 4]!
  return {
    type: 'dynamic-tool',
    toolName,
    toolCallId: `call-${number}`,
    state: 'output-available',
    input,
    output,
  }
}

const long = await newSession('Long')
const short = await newSession('Short')
let lastMessageId = ''
for (let first = 0; first < CALLS; first += CALLS_A_TURN) {
  const calls = Array.from({ length: CALLS_A_TURN }, (_, index) => callOf(first + index))
  const parts = calls.flatMap((call, index) =>
    index % 10 ? [call] : [{ type: 'text', text: `Now the **next** ten.` }, call],
  )
  const messages = [
    { role: 'user', data: { parts: [{ type: 'text', text: `Go on with ${first}` }] }, status: 'success' },
    {
      role: 'assistant',
      data: { parts: [...parts, { type: 'text', text: 'All of it works now.' }] },
      status: 'success',
    },
  ]
  const stored = await ask<AgentSessionMessage[]>('POST', `/agent-sessions/${long.id}/messages`, { messages })
  lastMessageId = stored.at(-1)!.id
}
await page.reload()
await page
  .getByRole('button', { name: 'Agents' })
  .or(page.getByRole('link', { name: 'Agents' }))
  .first()
  .click()

/** By the thread's own time: other programs on a busy machine must not count. */
async function measureFollowing(): Promise<number> {
  await openConversation(page, short.id)
  await openConversation(page, long.id, lastMessageId)
  await page.getByRole('button', { name: 'Status' }).click()
  await page.getByRole('textbox', { name: 'Describe a task' }).fill('Go on')
  await page.keyboard.press('Enter')
  await page.getByText('Some bold words').first().waitFor({ timeout: 120_000 })
  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['toplevel'] })
  await page.waitForTimeout(WATCHED_MS)
  const tasks = readPageTasks(await browser.stopTracing())
  await page.getByRole('button', { name: 'Stop' }).last().click()
  const busy = tasks.reduce((sum, { took }) => sum + took, 0) / 1000
  return (100 * busy) / WATCHED_MS
}

export const benchmarks: Benchmark[] = [
  {
    name: `opening a session of ${CALLS} tool calls until its end is seen (median)`,
    unit: 'ms',
    target: 500,
    run: () => measureOpening(page, short.id, long.id, lastMessageId),
  },
  {
    name: "the page's thread at work, while the agent goes on there and its status is shown",
    unit: '%',
    target: 20,
    run: measureFollowing,
  },
]
