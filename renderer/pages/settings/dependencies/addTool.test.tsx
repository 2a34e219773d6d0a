import { mainProcess } from '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderPage } from '@renderer/shell/testing'

import { EnvironmentDependencies } from './EnvironmentDependencies'

it('lets people write down the next tool while one is being installed', async () => {
  const installation = Promise.withResolvers<void>()
  let looks = 0
  mainProcess.answer('binary.get_tool_snapshots', () => {
    looks += 1
    return {}
  })
  mainProcess.answer('binary.add_custom_tool', () => installation.promise)
  await renderPage(EnvironmentDependencies, { url: '/settings/dependencies' })
  const add = page.getByRole('button', { name: 'Add program' })
  const name = page.getByRole('dialog').getByRole('textbox').first()

  await add.click()
  await name.fill('ripgrep')
  await page.getByRole('button', { name: 'Install' }).last().click()
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).first().click()
  await add.click()
  await name.fill('jq')
  const before = looks
  installation.resolve()
  await vi.waitFor(() => expect(looks).toBeGreaterThan(before))
  await expect.element(name).toHaveValue('jq')
})
