import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { AutoSaver } from './AutoSaver'

interface Named {
  name: string
}

const save = vi.fn<(patch: Named) => Promise<Named>>()
const onError = vi.fn()
const edit = () =>
  new AutoSaver<Named, Named>({
    values: { name: 'Old' },
    diff: (stored, values) => (stored.name === values.name ? null : values),
    save,
    onError,
  })

beforeEach(() => {
  vi.useFakeTimers()
  vi.resetAllMocks()
  save.mockImplementation(async (patch) => patch)
})
afterEach(() => void vi.useRealTimers())

it('saves once when the typing ends, and at once when asked', async () => {
  const saver = edit()
  for (const name of ['N', 'Ne', 'New']) {
    saver.change({ name })
    await vi.advanceTimersByTimeAsync(200)
  }
  expect(save).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(300)
  expect(save.mock.calls).toEqual([[{ name: 'New' }]])

  saver.change({ name: 'Old' })
  await saver.flush()
  await vi.advanceTimersByTimeAsync(1000)
  expect(save.mock.calls.slice(1)).toEqual([[{ name: 'Old' }]])
})

it('saves what changed during a save afterwards, and never two at a time', async () => {
  const saver = edit()
  let finish = () => {}
  save.mockImplementationOnce((patch) => new Promise((resolve) => (finish = () => resolve(patch))))
  saver.change({ name: 'A' })
  const done = saver.flush()
  saver.change({ name: 'B' })
  void saver.flush()
  saver.change({ name: 'C' })
  await vi.advanceTimersByTimeAsync(1000)
  expect(save).toHaveBeenCalledOnce()
  finish()
  await done
  expect(save.mock.calls).toEqual([[{ name: 'A' }], [{ name: 'C' }]])
})

it('tells once of a refusal and tries again with the next change', async () => {
  const saver = edit()
  save.mockRejectedValueOnce(new Error('locked'))
  saver.change({ name: 'New' })
  await vi.advanceTimersByTimeAsync(5000)
  await saver.flush()
  expect(save).toHaveBeenCalledOnce()
  expect(onError).toHaveBeenCalledOnce()
  expect(saver.getState()).toMatchObject({ values: { name: 'New' }, error: new Error('locked') })

  saver.change({ name: 'Newer' })
  await saver.flush()
  expect(save).toHaveBeenLastCalledWith({ name: 'Newer' })
  expect(saver.getState().error).toBeUndefined()
})
