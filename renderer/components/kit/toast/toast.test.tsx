import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { createToastStore, getToastUtilities, ToastViewport } from '..'
import { renderUi, stopClock } from '../testing'

async function setUp() {
  const store = createToastStore()
  await renderUi(<ToastViewport store={store} />)
  return { store, toast: getToastUtilities(undefined, store) }
}
const shown = (store: ReturnType<typeof createToastStore>) =>
  store.getSnapshot().map(({ type, title, description }) => [type, title, description])

it('shows a notice until its time is over, or for good', async () => {
  const { store, toast } = await setUp()
  stopClock()
  const onClose = vi.fn()
  const key = toast.warning({ title: 'Stays', timeout: 0 })
  toast.success({ title: 'Saved', timeout: 60, onClose })
  await expect.element(page.getByRole('region', { name: 'notifications' })).toHaveTextContent('StaysSaved')
  vi.advanceTimersByTime(60)
  expect(shown(store)).toEqual([['warning', 'Stays', undefined]])
  expect(onClose).toHaveBeenCalledOnce()
  toast.closeToast(key)
  vi.useRealTimers()
  await expect.element(page.getByRole('region')).not.toBeInTheDocument()
})

it('replaces a notice under its key in place, and gives it new time', async () => {
  const { store, toast } = await setUp()
  stopClock()
  toast.info({ key: 'task', title: 'One', timeout: 80 })
  toast.info({ title: 'Other', timeout: 0 })
  vi.advanceTimersByTime(50)
  toast.error({ key: 'task', title: 'Two', timeout: 80 })
  vi.advanceTimersByTime(50)
  expect(shown(store).map(([, title]) => title)).toEqual(['Two', 'Other'])
  vi.advanceTimersByTime(30)
  expect(shown(store)).toHaveLength(1)
})

it('turns a loading notice into the outcome of its promise', async () => {
  const { store, toast } = await setUp()
  const good = Promise.withResolvers<void>()
  const bad = Promise.withResolvers<void>()
  const onError = vi.fn()
  toast.loading({ title: 'Copying', promise: good.promise })
  toast.loading({ promise: bad.promise, onError })
  expect(shown(store)).toEqual([
    ['loading', 'Copying', undefined],
    ['loading', 'Loading...', undefined],
  ])
  good.resolve()
  bad.reject(new Error('No answer'))
  await vi.waitFor(() =>
    expect(shown(store)).toEqual([
      ['success', 'Copying', undefined],
      ['error', 'Error', 'No answer'],
    ]),
  )
  expect(onError).toHaveBeenCalledOnce()
})

it('forgets the outcome of a loading notice that was closed or whose key was taken', async () => {
  const { store, toast } = await setUp()
  const first = Promise.withResolvers<void>()
  const second = Promise.withResolvers<void>()
  toast.loading({ key: 'copy', title: 'First', promise: first.promise })
  toast.loading({ key: 'copy', title: 'Second', promise: second.promise })
  first.reject(new Error('late'))
  await new Promise((resolve) => setTimeout(resolve))
  expect(shown(store)).toEqual([['loading', 'Second', undefined]])
  toast.closeToast('copy')
  second.resolve()
  await new Promise((resolve) => setTimeout(resolve))
  expect(shown(store)).toEqual([])
})

it('closes by its cross without counting as pressed', async () => {
  const { toast } = await setUp()
  const onClick = vi.fn()
  toast.info({ title: 'New version', timeout: 0, onClick })
  await page.getByText('New version').click()
  await page.getByRole('button', { name: 'Close' }).click()
  await expect.element(page.getByText('New version')).not.toBeInTheDocument()
  expect(onClick).toHaveBeenCalledOnce()
})
