import { mainProcess } from '@renderer/services/testing'

import type { Model } from '@shared/data/model'
import { useState } from 'react'
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import { testModel } from '@tests/support/testModel'

import { SelectedModels } from './SelectedModels'

function Selection() {
  const [models, setModels] = useState<readonly Model[]>([])
  return <SelectedModels models={models} onChange={setModels} onClose={() => {}} />
}

it('adds a model to the first one when the list is opened again', async () => {
  mainProcess.serve('GET', '/models', () => ['alpha', 'beta'].map((name) => testModel(name)))
  mainProcess.serve('GET', '/providers', () => [
    {
      id: 'mine',
      name: 'Mine',
      endpointConfigs: { 'openai-chat-completions': { baseUrl: 'http://a' } },
      serverTools: [],
    },
  ])
  mainProcess.serve('GET', '/pins', () => [])
  await renderUi(<Selection />)
  for (const name of ['alpha', 'beta']) {
    await page.getByRole('button', { name: 'several models', exact: false }).first().click()
    await page.getByTestId(`model-selector-item-mine::${name}`).click()
    await userEvent.keyboard('{Escape}')
  }
  await expect.element(page.getByRole('button', { name: 'alpha, beta', exact: false })).toBeVisible()
})
