import { mainProcess } from '@renderer/services/testing'

import { expect, it } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import { WindowShell } from '@renderer/shell/window/WindowShell'

import { MainApp } from './MainApp'

it('does not take models that can not be read for none', async () => {
  mainProcess.serve('GET', '/providers', () => [])
  mainProcess.serve('GET', '/models', () => {
    throw new Error('locked')
  })
  mainProcess.answer('window.get_init_data', () => undefined)
  await renderUi(
    <WindowShell tabs={{}}>
      <MainApp />
    </WindowShell>,
  )
  const setup = page.getByRole('heading', { name: 'Connect a service' })
  const retry = page.getByRole('button', { name: 'Retry' })
  await expect.element(retry).toBeVisible()
  expect(setup.query()).toBeNull()

  mainProcess.serve('GET', '/models', () => [])
  await retry.click()
  await expect.element(setup).toBeVisible()
})
