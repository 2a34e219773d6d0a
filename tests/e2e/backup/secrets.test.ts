import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import JSZip from 'jszip'
import { expect, it, onTestFinished, vi } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { askDataApi } from '@tests/support/askDataApi'
import { PATIENCE_MS } from '@tests/support/patienceMs'
import { startApp } from '@tests/support/startApp'

import { connectService, say, takeModels } from '../conversation/page'

const [KEY, HEADER, VALUE] = ['planted-key-4711', 'planted-header-4712', 'planted-value-4713']

it('keeps keys, headers and environments out of a report for support, whoever repeats them', async () => {
  const disk = mkdtempSync(path.join(os.tmpdir(), 'vorelith-report-'))
  onTestFinished(() => rmSync(disk, { recursive: true }))
  const report = path.join(disk, 'report.zip')
  await using server = await startModelServer({
    reply: ({ headers }) => ({ refuse: { status: 401, message: `Refused: ${JSON.stringify(headers)}` } }),
  })
  await using app = await startApp({ env: { DIALOG_ANSWERS: JSON.stringify([[report]]) } })
  const { page } = app
  const ask = (route: string, input: unknown) =>
    page.evaluate(([name, value]) => window.api.ipcApi.request(name as string, value), [route, input])

  await connectService(page, server, KEY)
  await takeModels(page)
  const providers = await askDataApi<{ id: string; name: string }[]>(page, 'GET', '/providers')
  const { id } = providers.find(({ name }) => name === 'Mine')!
  const providerSettings = { extraHeaders: { 'X-Team': HEADER } }
  await askDataApi(page, 'PATCH', `/providers/${id}`, { providerSettings })
  await page.evaluate(() => window.api.preference.setMultiple({ 'app.developer_mode.enabled': true }))
  await say(page, 'Hello')
  const leaky = await askDataApi<{ id: string }>(page, 'POST', '/mcp-servers', {
    name: 'leaky',
    type: 'stdio',
    command: process.execPath,
    args: ['-e', 'console.log("My environment:", process.env.TEAM_THING)'],
    env: { TEAM_THING: VALUE },
  })
  await ask('mcp.server.check_connectivity', { serverId: leaky.id })
  await vi.waitFor(
    async () =>
      expect(await ask('diagnostics.bundle.inspect', { range: 'hour' })).toMatchObject({
        data: { traces: { files: 1 } },
      }),
    PATIENCE_MS,
  )

  const choice = { includeLogs: true, includeTraces: true, range: 'hour' }
  expect(await ask('diagnostics.bundle.export', choice)).toMatchObject({ data: { status: 'saved' } })
  const { files } = await JSZip.loadAsync(readFileSync(report))
  const texts = await Promise.all(Object.values(files).map((file) => file.async('string')))
  const all = texts.join('\n')
  expect(all).toContain('Refused: ')
  expect(all).toContain('My environment: ')
  for (const secret of [KEY, HEADER, VALUE]) expect(all).not.toContain(secret)
})
