import { setImmediate as nextTurn } from 'node:timers/promises'

import { expect, it, vi } from 'vitest'

import { createLatestReconciler } from './latestReconciler'

/** Brings `state` in line with `wanted`; each apply waits until the test lets it through. */
function setUp() {
  const world = { wanted: 1, state: 0, applied: [] as number[], failNext: false }
  let letThrough = () => {}
  const onError = vi.fn()
  const reconciler = createLatestReconciler({
    name: 'test',
    getSnapshot: () => world.wanted,
    isSettled: (wanted) => wanted === world.state,
    apply: async (wanted) => {
      world.applied.push(wanted)
      await new Promise<void>((resolve) => (letThrough = resolve))
      if (world.failNext) {
        world.failNext = false
        throw new Error('refused')
      }
      world.state = wanted
    },
    onError,
  })
  const finishApply = async () => {
    letThrough()
    await nextTurn()
  }
  return { world, reconciler, onError, finishApply }
}

it('applies only the newest of many wishes that come during one apply', async () => {
  const { world, reconciler, finishApply } = setUp()
  reconciler.request()
  await nextTurn()
  for (world.wanted = 2; world.wanted < 10; world.wanted++) reconciler.request()
  await finishApply()
  const done = reconciler.flush()
  await finishApply()
  await done
  expect(world.applied).toEqual([1, 10])
  expect(world.state).toBe(10)
})

it('keeps a failure and tries again only when asked', async () => {
  const { world, reconciler, onError, finishApply } = setUp()
  world.failNext = true
  reconciler.request()
  await nextTurn()
  const done = reconciler.flush()
  await finishApply()
  await done
  expect(onError).toHaveBeenCalledExactlyOnceWith(new Error('refused'), 1)
  expect(reconciler.getLastError()).toEqual(new Error('refused'))
  expect(world.applied).toEqual([1])

  reconciler.request()
  await nextTurn()
  await finishApply()
  expect(world.state).toBe(1)
  expect(reconciler.getLastError()).toBeUndefined()
})

it('ends at its next check once disposed', async () => {
  const { world, reconciler, finishApply } = setUp()
  reconciler.request()
  await nextTurn()
  world.wanted = 2
  reconciler.request()
  reconciler.dispose()
  await finishApply()
  reconciler.request()
  await reconciler.flush()
  expect(world.applied).toEqual([1])
})
