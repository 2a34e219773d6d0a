import { mainProcess } from '@renderer/services/testing'

import type { Model } from '@shared/data/model'
import type { Pin } from '@shared/data/pin'
import type { Provider } from '@shared/data/provider'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import { testModel } from '@tests/support/testModel'

import {
  getDetailCardSide,
  getMalformedSelectionWarning,
  ModelSelector,
  normalizeSelectedIdsFromValue,
  sortProvidersByPriority,
} from '.'

const provider = (id: string) =>
  ({
    id,
    name: id.toUpperCase(),
    endpointConfigs: { 'openai-chat-completions': { baseUrl: 'http://service' } },
    serverTools: [],
  }) as unknown as Provider

const models = ['alpha', 'beta', 'gamma'].flatMap((name) => [
  testModel(name, { providerId: 'one' }),
  testModel(name, { providerId: 'two' }),
])

let pins: Pin[]
beforeEach(() => {
  pins = [{ id: 'pin', entityType: 'model', entityId: 'two::beta' } as Pin]
  mainProcess.serve('GET', '/models', () => models)
  mainProcess.serve('GET', '/providers', () => [provider('one'), provider('two')])
  mainProcess.serve('GET', '/pins', () => pins)
})

const listed = () =>
  page
    .getByRole('option')
    .elements()
    .map((option) => (option as HTMLElement).dataset.testid?.split('-').at(-1))
const focused = () =>
  document.getElementById(
    document.querySelector('[role=combobox]')!.getAttribute('aria-activedescendant') ?? '',
  )!.dataset.testid

it('lists pinned models first, finds others, and is used by keys alone', async () => {
  const onSelect = vi.fn<(model: Model) => void>()
  await renderUi(
    <ModelSelector
      trigger={<button>Choose</button>}
      filter={({ name }) => name !== 'gamma'}
      prioritizedProviderIds={['gone', 'two']}
      onSelect={onSelect}
    />,
  )
  await page.getByRole('button', { name: 'Choose' }).click()
  await expect.poll(listed).toEqual(['two::beta', 'two::alpha', 'two::beta', 'one::alpha', 'one::beta'])

  await userEvent.keyboard('{ArrowUp}')
  await expect.poll(focused).toBe('model-selector-item-one::beta')
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  await expect.poll(focused).toBe('model-selector-item-two::alpha')
  await userEvent.keyboard('one alp')
  await expect.poll(listed).toEqual(['one::alpha'])
  await userEvent.keyboard('{Enter}')
  expect(onSelect.mock.calls).toEqual([[models[0]]])
  await expect.poll(listed).toEqual([])
})

it('hands over all that are chosen while several may be', async () => {
  const onSelect = vi.fn<(ids: string[]) => void>()
  await renderUi(
    <ModelSelector
      multiple
      selectionType="id"
      value={['one::alpha']}
      trigger={<button>Choose</button>}
      onSelect={onSelect}
    />,
  )
  await page.getByRole('button', { name: 'Choose' }).click()
  await page.getByTestId('model-selector-item-one::beta').click()
  await page.getByTestId('model-selector-item-one::alpha').click()
  expect(onSelect.mock.calls).toEqual([[['one::alpha', 'one::beta']], [[]]])
})

it.each([
  [{ multiple: false, selectionType: 'id', value: 'a::b' }, ['a::b'], false],
  [{ multiple: false, selectionType: 'id', value: 'b' }, [], false],
  [{ multiple: false, selectionType: 'model', value: [{ id: 'a::b' }] }, [], true],
  [{ multiple: true, selectionType: 'model', value: { id: 'a::b' } }, [], true],
  [
    { multiple: true, selectionType: 'model', value: [{ id: 'a::b' }, null, { id: 'a::b' }] },
    ['a::b'],
    false,
  ],
] as const)('reads %j as chosen', (input, ids, isMalformed) => {
  expect(normalizeSelectedIdsFromValue(input)).toEqual(ids)
  expect(getMalformedSelectionWarning(input) !== null).toBe(isMalformed)
})

it('puts the card where there is room', () => {
  const side = (left: number, right: number) =>
    getDetailCardSide({ getBoundingClientRect: () => ({ left, right }) } as Element)
  const width = window.innerWidth
  expect([side(0, 10), side(width - 10, width), side(10, width - 10), side(20, width - 10)]).toEqual([
    'right',
    width - 10 >= 336 ? 'left' : 'right',
    'right',
    'left',
  ])
  expect(sortProvidersByPriority([{ id: 'a' }, { id: 'b' }], ['x', 'b']).map(({ id }) => id)).toEqual([
    'b',
    'a',
  ])
})
