import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import type { Assistant } from '@shared/data/assistant'
import { startModelServer } from '@tests/modelServer'
import { askDataApi } from '@tests/support/askDataApi'
import { isAlive, startApp } from '@tests/support/startApp'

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
  // A link starts the program once more, which hands it to the running one.
  const link = `zentristudio://mcp/install?servers=${data}`
  const second = await startApp({ folder: app.folder, args: [link], waitForWindow: false })
  await second.ended

  const question = page.getByRole('dialog', { name: 'Install MCP servers' })
  await question.getByText(program).waitFor()
  await question.getByRole('button', { name: 'Install' }).click()
  await page.getByRole('switch', { name: 'linked' }).click()
  const warning = page.getByRole('dialog', { name: 'Run this MCP server?' })
  await warning.getByText(program).waitFor()
  await warning.getByRole('button', { name: 'Trust and run' }).click()
  await page.getByText('6 tools').waitFor()

  const { items } = await askDataApi<{ items: Assistant[] }>(page, 'GET', '/assistants')
  const { id, settings } = items[0]!
  await askDataApi(page, 'PATCH', `/assistants/${id}`, { settings: { ...settings, mcpMode: 'auto' } })
  await page.getByRole('tab', { name: 'New chat' }).click()
  await say(page, 'Hello')
  await answers(page).getByText('You said: Hello').waitFor()
  expect(models.requests.map(({ body }) => JSON.stringify(body)).join()).toContain('"mcp__linked__echo"')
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
