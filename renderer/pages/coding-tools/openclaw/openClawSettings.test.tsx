import { mainProcess } from '@renderer/services/testing'

import type { OpenClawResult, OpenClawStatus } from '@shared/ipc/openClaw'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'

import { renderPage } from '@renderer/shell/testing'

import { CodePage } from '../CodePage'

it('starts and stops the gateway of OpenClaw, and says why it didn’t start', async () => {
  let status: OpenClawStatus['status'] = 'stopped'
  let started: OpenClawResult = { success: false, message: 'The port is taken' }
  mainProcess.serve('GET', '/providers', () => [])
  mainProcess.serve('GET', '/models', () => [])
  mainProcess.setPreference('feature.openclaw.selected_model_id', 'mine::model-1')
  const availability = { source: 'system', path: '/usr/bin/openclaw' }
  mainProcess.answer('binary.get_tool_snapshots', () => ({ openclaw: { name: 'openclaw', availability } }))
  mainProcess.answer('openclaw.get_status', () => ({ status, port: 18790 }))
  mainProcess.answer('openclaw.start', () => {
    if (started.success) status = 'running'
    return started
  })
  mainProcess.answer('openclaw.stop', () => {
    status = 'stopped'
    return { success: true }
  })
  await renderPage(CodePage, { url: '/app/code/openclaw' })
  // Beside it, the page's own button starts the tool in a terminal.
  const button = (name: string) => page.getByRole('button', { name, exact: true }).last()
  await button('Start').click()
  await expect.element(page.getByText('The port is taken')).toBeVisible()
  started = { success: true }
  await button('Start').click()
  await expect.element(page.getByText('Running at 127.0.0.1:18790')).toBeVisible()
  await button('Stop').click()
  await expect.element(button('Start')).toBeEnabled()
})
