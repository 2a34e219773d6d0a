import '@renderer/services/testing'

import { expect, it } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'

import { createDraft } from '../records/painting'
import { Artboard } from './Artboard'

const paint = (count: number) => (
  <div style={{ height: 300, width: 600 }}>
    <Artboard
      painting={{
        ...createDraft({ providerId: 'painter', model: 'any' }),
        files: Array.from({ length: count }, (_, index) => {
          const id = `${count - index}`
          return { id, name: `${id}.png`, path: `/pictures/${id}.png` }
        }),
      }}
      isGenerating={false}
      ratio={1}
    />
  </div>
)

it('shows a new picture although an older one was chosen, and keeps all within reach', async () => {
  window.api.file = { addressOf: (url: string) => url } as typeof window.api.file
  const { rerender } = await renderUi(paint(12))
  const pictures = page.getByRole('button', { name: 'Show picture' })
  await pictures.nth(2).click()
  await expect.element(pictures.nth(2)).toHaveAttribute('aria-current', 'true')

  // Within a box, as at first: else it would begin anew.
  await rerender(<div>{paint(13)}</div>)
  await expect.element(pictures.nth(0)).toHaveAttribute('aria-current', 'true')
  await expect.element(pictures.nth(3)).toHaveAttribute('aria-current', 'false')
  const copy = page.getByRole('button', { name: 'Copy' }).element().getBoundingClientRect()
  expect(copy.top).toBeGreaterThanOrEqual(0)
  await pictures.nth(12).click()
  await expect.element(pictures.nth(12)).toHaveAttribute('aria-current', 'true')
})
