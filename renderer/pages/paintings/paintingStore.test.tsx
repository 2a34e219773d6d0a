import { mainProcess } from '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import { onNotice } from '@renderer/services/notices'

import { changePainting, showNewPainting, showPainting, usePaintingState } from './paintingStore'
import { createDraft } from './records/painting'

const stored = (id: string, prompt: string) => ({
  ...createDraft({ providerId: 'painter', model: 'any' }),
  id,
  prompt,
  persistedAt: '2026-01-01T00:00:00Z',
})

it('shows another painting before the one before is stored, and keeps what cannot be', async () => {
  const Prompt = () => <output>{usePaintingState().current.prompt}</output>
  await renderUi(<Prompt />)
  const prompt = page.getByRole('status')
  const told: string[] = []
  onNotice(({ title }) => told.push(title))
  const { promise: isFull, reject: fail } = Promise.withResolvers()
  mainProcess.serve('GET', '/paintings/a', () => isFull)

  await showPainting(stored('a', 'A harbour'))
  changePainting({ prompt: 'A harbour at night' })
  await showPainting(stored('b', 'A storm'))
  changePainting({ prompt: 'A storm at sea' })
  await expect.element(prompt).toHaveTextContent('A storm at sea')
  fail(new Error('The disk is full'))
  await vi.waitFor(() => expect(told).toEqual([expect.stringMatching(/^Failed to save.*The disk is full/)]))
  await showPainting(stored('a', 'A harbour'))
  await expect.element(prompt).toHaveTextContent('A harbour at night')
})

it('keeps the chosen size for the other paintings of a model', async () => {
  const Size = () => <output>{JSON.stringify(usePaintingState().current.params)}</output>
  await renderUi(<Size />)
  const params = page.getByRole('status')

  await showPainting(stored('c', 'A lake'))
  changePainting({ params: { size: '1024x1536' } })
  await showNewPainting({ providerId: 'painter', model: 'any' })
  await expect.element(params).toHaveTextContent('{"size":"1024x1536"}')
  await showPainting({ ...stored('d', 'A river'), model: 'another' })
  await expect.element(params).toHaveTextContent('{}')
})
