import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { afterAll, beforeAll, expect, it } from 'vitest'

import { type ModelServer, startModelServer } from '@tests/modelServer'
import { addProvider } from '@tests/support/addProvider'
import { askDataApi } from '@tests/support/askDataApi'
import { startApp, type StartedApp } from '@tests/support/startApp'
import { takePicture } from '@tests/support/takePicture'

let app: StartedApp
let server: ModelServer

const ask = <Answer>(method: string, address: string, body?: unknown): Promise<Answer> =>
  askDataApi(app.page, method, address, body)
const button = (name: string | RegExp) => app.page.getByRole('button', { name })
const picture = (name: string) => takePicture(app.page, name)

beforeAll(async () => {
  ;[app, server] = await Promise.all([startApp(), startModelServer()])
  await addProvider(app.page, server.url)
  await app.page.evaluate(() => window.api.preference.set('chat.default_model_id', 'mine::gpt-4o'))
  await app.page.evaluate(() => window.api.preference.set('topic.naming.enabled', false))
})
afterAll(async () => {
  await app?.stop()
  await server?.stop()
})

it('makes an agent, gives it a folder and a task, and keeps what it did', async () => {
  const { page } = app
  await page.getByRole('link', { name: 'Agents' }).or(button('Agents')).first().click()
  await picture('empty')
  await button(/^Agent:/).click()
  await page.getByText('New agent').click()
  await page.getByLabel('Name').fill('Typesetter')
  await picture('wizard')
  for (const name of ['Next', 'Next', 'Next', 'Create']) await button(name).click()
  await button('Agent: Typesetter').waitFor()
  const field = page.getByRole('textbox', { name: 'Describe a task' })

  await picture('new')
  const folder = path.join(app.folder, 'festival')
  const file = path.join(folder, 'program.css')
  mkdirSync(folder)
  writeFileSync(file, 'old')
  await ask('POST', '/agent-workspaces', { path: folder })
  await button(/^Folder:/).click()
  await page.getByRole('menuitemradio', { name: 'festival' }).click()
  await button('Folder: festival').waitFor()
  server.next(
    { toolCalls: [{ name: 'Read', input: { file_path: file } }] },
    { toolCalls: [{ name: 'Write', input: { file_path: file, content: 'new' } }] },
    'The rows are lower now',
  )
  await field.fill('Make the rows lower')
  await field.press('Enter')
  await picture('asking')
  await button(/allow/i).first().click()
  await page.getByText('The rows are lower now').first().waitFor()
  expect(readFileSync(file, 'utf8')).toBe('new')
  await button('Status').click()
  await button(/program.css.*changed/).click()
  await page.getByRole('button', { name: 'Back' }).waitFor()
  await picture('file')
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await page.getByRole('textbox', { name: 'program.css' }).press('ControlOrMeta+End')
  await page.keyboard.type('er')
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('newer')
  await button('Back').click()
  await page.getByRole('treeitem', { name: 'program.css' }).waitFor()
  writeFileSync(path.join(folder, 'more.txt'), '')
  await page.getByRole('treeitem', { name: 'more.txt' }).waitFor()
  await button('Status').click()
  await picture('done')
  await page.reload()
  await page.getByText('The rows are lower now').first().waitFor()
})

it('says what an agent may do in the one session in which its plan was accepted', async () => {
  const { page } = app
  const mode = (title: string) => button(`Permission mode: ${title}`)
  const change = async (from: string, to: string) => {
    await mode(from).click()
    await page.getByRole('menuitemradio', { name: to }).click()
    await mode(to).waitFor()
  }
  const say = async (text: string, answer: string) => {
    server.next(answer)
    const field = page.getByRole('textbox', { name: 'Describe a task' })
    await field.fill(text)
    await field.press('Enter')
    await page.getByText(answer).first().waitFor()
  }
  const isPlanning = () => server.requests.at(-1)!.call!.prompt.includes('Plan mode is active')
  const { items } = await ask<{ items: { id: string }[] }>('GET', '/agent-sessions')
  await ask('PATCH', `/agent-sessions/${items[0]!.id}`, { name: 'Rows' })

  // What was allowed before the plan is not allowed again with it.
  await change('Ask for approval', 'Accept edits')
  await change('Accept edits', 'Plan only')
  const file = path.join(app.folder, 'festival', 'rows.css')
  server.next(
    { toolCalls: [{ name: 'ExitPlanMode', input: {} }] },
    { toolCalls: [{ name: 'Write', input: { file_path: file, content: 'high' } }] },
  )
  const done = say('Plan higher rows', 'The rows are higher now')
  await button(/allow/i).first().click()
  await page.getByText('Write file').waitFor()
  await button(/allow/i).first().click()
  await done
  await mode('Ask for approval').waitFor()
  await picture('accepted')

  await button('New session').first().click()
  await mode('Plan only').waitFor()
  await say('And the columns?', 'They would be wider')
  expect(isPlanning()).toBe(true)

  await page.getByText('Rows', { exact: true }).last().click()
  await say('Are they high?', 'They are')
  expect(isPlanning()).toBe(false)
  await change('Ask for approval', 'Plan only')
  await say('And higher ones?', 'They would be too high')
  expect(isPlanning()).toBe(true)
  await change('Plan only', 'Ask for approval')
})

it('shows what a helper says beside the answer, and none of it within', async () => {
  const { page } = app
  const sessionCount = async () => (await ask<{ items: unknown[] }>('GET', '/agent-sessions')).items.length
  const before = await sessionCount()
  for (let time = 0; time < 2; time++) await button('New session').first().click()
  const field = page.getByRole('textbox', { name: 'Describe a task' })
  await field.waitFor()
  expect(await sessionCount()).toBe(before + 1)

  const input = { description: 'Count', prompt: 'Count the planets', subagent_type: 'general-purpose' }
  server.reply = ({ call }) => {
    const { prompt, isToolAnswer } = call!
    if (isToolAnswer || prompt.includes('task-notification')) return 'Somebody has counted.'
    return prompt.includes('Ask somebody') ? { toolCalls: [{ name: 'Agent', input }] } : 'There are nine'
  }
  await page.keyboard.type('Ask somebody')
  await field.press('Enter')
  await page.getByText('Somebody has counted.').first().waitFor()
  await picture('helper')
  expect(await page.getByText('There are nine').count()).toBe(0)
  await button('Status').click()
  await button(/Count/).first().click()
  await page.getByText('There are nine').first().waitFor()
  await picture('flow')

  await button('View').click()
  await page.getByRole('menuitem', { name: 'History' }).click()
  await page.getByText('Updated').waitFor()
  await picture('history')
})

it('lets an agent work every 15 minutes, and only renames the task', async () => {
  const { page } = app
  await button('Settings').click()
  await page.getByText('Scheduled tasks').click()
  await button('New task').click()
  await page.getByLabel('Name').fill('Look')
  await page.getByLabel('What should be done').fill('Look for news')
  await page.getByLabel('When').click()
  await page.getByRole('option', { name: 'Interval' }).click()
  await page.getByLabel('Minutes', { exact: true }).fill('15')
  await page.getByLabel('Time limit in minutes').fill('1.5')
  await button('Save').click()
  expect((await ask<{ total: number }>('GET', '/agent-tasks')).total).toBe(0)
  await page.getByLabel('Time limit in minutes').fill('')
  await button('Save').click()
  await page.getByText('Every 15 minutes').waitFor()
  await button('Edit: Look').click()
  await page.getByLabel('Name').fill('Watch')
  await picture('task')
  await button('Save').click()
  await button('Edit: Watch').waitFor()
  await page.getByText('Every 15 minutes').waitFor()
  await picture('tasks')
})

it('begins anew when the folder that was chosen last is removed with all sessions', async () => {
  const { page } = app
  for (const { id } of await ask<{ id: string }[]>('GET', '/agent-workspaces')) {
    await ask('DELETE', `/agent-workspaces/${id}`)
  }
  const { items } = await ask<{ items: { id: string }[] }>('GET', '/agent-sessions')
  for (const { id } of items) await ask('DELETE', `/agent-sessions/${id}`)
  await page.getByRole('link', { name: 'Agents' }).or(button('Agents')).first().click()
  await button('Folder: No folder').waitFor()
})
