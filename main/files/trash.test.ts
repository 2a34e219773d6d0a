import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { desktop, dialogs } from '@runtime'
import { expect, it, vi } from 'vitest'

import { moveToTrash } from './trash'

it('deletes for good only what the person wants to be gone', async () => {
  const noTrash = Object.assign(new Error('there is no trash on this disk'), { code: 'ENOTRASH' })
  vi.spyOn(desktop, 'trashItem').mockRejectedValue(noTrash)
  const folder = path.join(mkdtempSync(path.join(os.tmpdir(), 'trash-')), 'notes')
  mkdirSync(folder)
  writeFileSync(path.join(folder, 'a.md'), '')
  dialogs.answerNext(null)
  await expect(moveToTrash(folder)).rejects.toMatchObject({ kind: 'not_deleted' })
  expect(existsSync(folder)).toBe(true)
  dialogs.answerNext(1)
  expect(await moveToTrash(folder)).toBe(false)
  expect(existsSync(folder)).toBe(false)
})
