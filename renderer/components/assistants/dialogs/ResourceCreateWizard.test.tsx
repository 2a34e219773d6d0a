import { mainProcess } from '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'

import { type ResourceCreateValues, ResourceCreateWizard } from './ResourceCreateWizard'

it('takes what is typed at each step, without a press of the mouse', async () => {
  for (const path of ['/models', '/providers']) mainProcess.serve('GET', path, () => [])
  mainProcess.serve('GET', '/knowledge-bases', () => ({ items: [] }))
  const onSubmit = vi.fn<(values: ResourceCreateValues) => Promise<void>>()
  const screen = await renderUi(
    <ResourceCreateWizard
      kind="assistant"
      open
      onOpenChange={() => {}}
      modelFilter={() => true}
      initialModelId="mine::alpha"
      onSubmit={onSubmit}
    />,
  )
  await expect.element(screen.getByRole('textbox', { name: 'Name' })).toHaveFocus()
  await userEvent.keyboard('Letters{Enter}')
  await expect.element(screen.getByRole('button', { name: 'Next' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(screen.getByRole('textbox', { name: 'Instructions' })).toHaveFocus()
  await userEvent.keyboard('Be brief')
  expect(onSubmit).not.toHaveBeenCalled()
  await screen.getByRole('button', { name: 'Create', exact: true }).click()
  expect(onSubmit.mock.lastCall![0]).toMatchObject({ name: 'Letters', prompt: 'Be brief' })
})
