import { mainProcess } from '@renderer/services/testing'

import type { Model } from '@shared/data/model'
import { useState } from 'react'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import { testModel } from '@tests/support/testModel'

import { SelectedModels } from './SelectedModels'

function Selection() {
  const [models, setModels] = useState<readonly Model[]>([])
  return <SelectedModels own={testModel('alpha')} models={models} onChange={setModels} onClose={() => {}} />
}

it('asks others beside the model of the conversation, until that is alone again', async () => {
  mainProcess.serve('GET', '/models', () => ['alpha', 'beta', 'gamma'].map((name) => testModel(name)))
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
  const asked = page.getByRole('button', { name: 'several models:', exact: false })
  await page.getByRole('button', { name: 'several models', exact: false }).click()
  const press = (name: string) => page.getByTestId(`model-selector-item-mine::${name}`).click()
  await press('beta')
  await press('gamma')
  await expect.element(asked).toHaveAccessibleName('Ask several models: alpha, beta, gamma')
  await press('beta')
  await press('gamma')
  await expect.element(asked).not.toBeInTheDocument()
})
