import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import type { Assistant } from '@shared/data/assistant'
import type { McpServerRecord } from '@shared/data/mcp'
import { startModelServer } from '@tests/modelServer'
import { askDataApi } from '@tests/support/askDataApi'
import { isAlive, startApp, type StartedApp } from '@tests/support/startApp'

import { answers, connectService, say, takeModels } from '../conversation/page'

const program = path.resolve('main/mcp/testing/stdioServer.ts')

it('runs a server of a link only when the person has seen what it runs, and gives its tools to the next chat', async () => {
  await using models = await startModelServer()
  await using app = await startApp()
  const { page } = app
  await connectService(page, models)
  await takeModels(page)
  const servers = { mcpServers: { linked: { command: process.execPath, args: [program] } } }
  const data = encodeURIComponent(Buffer.from(JSON.stringify(servers)).toString('base64'))
  const link = `zentristudio://mcp/install?servers=${data}`
  const question = page.getByRole('dialog', { name: 'Install MCP servers' })
  // Who sees nothing happen in the browser clicks twice.
  for (let click = 0; click < 2; click++) {
    // A link starts the program once more, which hands it to the running one.
    const second = await startApp({ folder: app.folder, args: [link], waitForWindow: false })
    await second.ended
    await question.getByText(program).waitFor()
  }
  await question.getByRole('button', { name: 'Install' }).click()
  await page.getByRole('switch', { name: 'linked' }).click()
  const warning = page.getByRole('dialog', { name: 'Run this MCP server?' })
  await warning.getByText(program).waitFor()
  await warning.getByRole('button', { name: 'Trust and run' }).click()
  await page.getByText(/^\d+ tools$/).waitFor()

  const { items } = await askDataApi<{ items: Assistant[] }>(page, 'GET', '/assistants')
  const { id, settings } = items[0]!
  await askDataApi(page, 'PATCH', `/assistants/${id}`, { settings: { ...settings, mcpMode: 'auto' } })
  await page.getByRole('tab', { name: 'New chat' }).click()
  await say(page, 'Hello')
  await answers(page).getByText('You said: Hello').waitFor()
  expect(models.requests.map(({ body }) => JSON.stringify(body)).join()).toContain('"mcp__linked__echo"')
})

it('never starts what was half typed, however somebody leaves the page of a server', async () => {
  const first = await startApp()
  const starts = path.join(first.folder, 'starts')
  const { id } = await askDataApi<McpServerRecord>(first.page, 'POST', '/mcp-servers', {
    name: 'files',
    type: 'stdio',
    command: process.execPath,
    args: [program],
    env: { STARTS: starts },
    isActive: true,
  })
  const address = `/settings/mcp/settings/${id}`
  const open = ({ page }: StartedApp, route: string) =>
    page.evaluate((to) => window.api.ipcApi.request('navigation.open_route_in_main', { path: to }), route)
  const read = ({ page }: StartedApp) => askDataApi<McpServerRecord>(page, 'GET', `/mcp-servers/${id}`)

  const { page } = first
  await page.getByRole('button', { name: 'Set up later' }).click()
  await page.evaluate((serverId) => window.api.ipcApi.request('mcp.server.refresh_tools', { serverId }), id)
  await open(first, address)
  const command = page.getByLabel('Command')
  const question = page.getByRole('dialog', { name: 'Discard your changes?' })
  await page.getByLabel('Description').fill('Reads my files')
  await command.fill('nod')

  const waysOut = [
    () => page.getByRole('button', { name: 'Back' }).click(),
    () => page.getByRole('button', { name: 'Appearance' }).click(),
    () => open(first, '/settings/provider'),
    () => page.getByRole('tab', { name: 'Settings' }).press('Delete'),
    async () => {
      await page.getByRole('tab').first().click()
      await page.getByRole('tab', { name: 'Settings' }).press('Delete')
    },
  ]
  for (const leave of waysOut) {
    await leave()
    await question.getByRole('button', { name: 'Keep editing' }).click()
    await question.waitFor({ state: 'detached' })
    expect(await command.inputValue()).toBe('nod')
  }
  await first.quit()

  await using second = await startApp({ folder: first.folder })
  await open(second, address)
  const typed = second.page.getByLabel('Command')
  await expect.poll(() => typed.inputValue()).toBe('nod')
  expect(await read(second)).toMatchObject({ command: process.execPath, description: 'Reads my files' })
  await second.page.getByRole('button', { name: 'Back' }).click()
  await second.page.getByRole('button', { name: 'Discard', exact: true }).click()
  await second.page.getByText(/^\d+ tools$/).waitFor()
  await open(second, address)
  expect(await typed.inputValue()).toBe(process.execPath)
  // Once by each program.
  expect(readFileSync(starts, 'utf8').trim().split('\n')).toHaveLength(2)
})

it.skipIf(process.platform === 'win32')(
  'leaves no server behind that hangs when the program is killed',
  async () => {
    await using app = await startApp()
    const starts = path.join(app.folder, 'starts')
    const { id } = await askDataApi<{ id: string }>(app.page, 'POST', '/mcp-servers', {
      name: 'hanging',
      type: 'stdio',
      command: process.execPath,
      args: [program],
      env: { HANG: '1', STARTS: starts },
      isActive: true,
    })
    // It never answers.
    await app.page.evaluate(
      (serverId) => void window.api.ipcApi.request('mcp.server.refresh_tools', { serverId }),
      id,
    )
    await expect.poll(() => existsSync(starts)).toBe(true)
    const server = Number(readFileSync(starts, 'utf8'))
    expect(isAlive(server)).toBe(true)
    await app.kill()
    await expect.poll(() => isAlive(server)).toBe(false)
  },
)
