import '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'

import { PromptField } from './PromptField'

it('shows the prompt as it is sent, and leaves the form around it alone', async () => {
  const onSubmit = vi.fn()
  await renderUi(
    <form onSubmit={onSubmit}>
      <PromptField value="Answer as **{{model_name}}**." name="Me" modelName="GPT" onChange={() => {}} />
    </form>,
  )
  await page.getByRole('button', { name: 'Preview' }).click()
  await expect.element(page.getByText('Answer as GPT.')).toBeVisible()
  expect(onSubmit).not.toHaveBeenCalled()
})
