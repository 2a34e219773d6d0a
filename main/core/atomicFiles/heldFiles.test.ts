import { expect, it, vi } from 'vitest'

import { untilFree, untilFreeSync } from './heldFiles'

vi.mock('../platform', async (load) => ({ ...(await load<object>()), isWin: true }))

/** A change that another program prevents a few times. */
function heldFor(times: number, code = 'EBUSY') {
  return vi.fn(() => {
    if (times-- > 0) throw Object.assign(new Error(code), { code })
    return 'done'
  })
}

const inWaiting = async (change: () => string, patienceMs?: number) =>
  untilFree(async () => change(), patienceMs)
const atOnce = async (change: () => string, patienceMs?: number) => untilFreeSync(change, patienceMs)

it.each([inWaiting, atOnce])('waits for a file that is held, but not for ever (%o)', async (attempt) => {
  expect(await attempt(heldFor(3))).toBe('done')
  await expect(attempt(heldFor(Infinity, 'EPERM'), 50)).rejects.toThrow('EPERM')
  const missing = heldFor(1, 'ENOENT')
  await expect(attempt(missing)).rejects.toThrow('ENOENT')
  expect(missing).toHaveBeenCalledOnce()
})
