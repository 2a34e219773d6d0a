import { desktop } from '@runtime'
import { expect, it, vi } from 'vitest'

import { openLocalPath } from './openOutside'

vi.mock('../../core/platform', async (load) => ({ ...(await load<object>()), isWin: true }))

it.each([
  ['report.pdf', true],
  ['LICENSE', true],
  ['setup.EXE', false],
  ['setup.exe. ', false],
  ['invoice.pdf.url', false],
  ['notes.txt:setup.exe', false],
])('opens "%s" on Windows: %s', async (name, isOpened) => {
  const open = vi.spyOn(desktop, 'openPath').mockResolvedValue()
  const outcome = openLocalPath(`/folder/${name}`)
  if (isOpened) await outcome
  else await expect(outcome).rejects.toThrow('would run it')
  expect(open).toHaveBeenCalledTimes(isOpened ? 1 : 0)
  open.mockRestore()
})
