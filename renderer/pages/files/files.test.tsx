import { mainProcess } from '@renderer/services/testing'

import type { FileEntry } from '@shared/data/file'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderPage } from '@renderer/shell/testing'

import { getFormatLabel } from './fileItems'
import { requestBatchedFileMutation } from './fileRequests'
import { FilesPage } from './FilesPage'

const common = { ext: 'bin', cleanupPolicy: 'manual', createdAt: 0, updatedAt: 0 } as const
const kept = (id: string) =>
  ({ ...common, id, name: id, origin: 'internal', size: 1, contentHash: null }) as FileEntry
const linked = (id: string) =>
  ({ ...common, id, name: id, origin: 'external', externalPath: `/${id}` }) as FileEntry

const names = ['one', 'three', 'four', 'Report.final', 'slow', 'quick']
let entries = [kept('one'), linked('two'), ...names.slice(1).map(kept), linked('lost')]
const asked = vi.fn()
mainProcess.serve('GET', '/files/entries', () => ({ items: entries, total: entries.length }))
mainProcess.answer('app.get_info', () => ({ resourcesPath: '/', homePath: '/' }))
mainProcess.answer('file.batch_get_metadata', () => ({}))
mainProcess.answer('file.batch_get_dangling_states', () => ({ lost: 'missing' }))
for (const route of ['file.batch_trash', 'file.batch_permanent_delete'] as const) {
  mainProcess.answer<{ ids: string[] }>(route, ({ ids }) => {
    asked(route, ids)
    entries = entries.filter(({ id }) => !ids.includes(id))
    return { succeeded: ids, failed: [] }
  })
}

const row = (name: string) => page.getByRole('row').filter({ hasText: name })

it('moves kept files to the trash, and takes linked ones out of the library', async () => {
  await renderPage(FilesPage)
  await row('one').click({ modifiers: ['ControlOrMeta'] })
  await row('three').click({ modifiers: ['Shift'] })
  await userEvent.keyboard('{Delete}')
  await expect.element(row('one')).not.toBeInTheDocument()
  await expect.element(row('four')).toHaveFocus()
  expect(asked.mock.calls).toEqual([
    ['file.batch_trash', ['one', 'three']],
    ['file.batch_permanent_delete', ['two']],
  ])
})

it('offers nothing but its removal for a file that is gone, and leaves the ending out of a rename', async () => {
  await renderPage(FilesPage)
  await row('lost').click({ button: 'right' })
  const items = page.getByRole('menuitem')
  await vi.waitFor(() =>
    expect(items.all().map((item) => item.element().textContent)).toEqual(['Remove from this list']),
  )
  await userEvent.keyboard('{Escape}')

  const renamed = vi.fn()
  mainProcess.answer('file.rename', renamed)
  await row('Report').click({ button: 'right' })
  await page.getByRole('menuitem', { name: /^Rename/ }).click()
  const field = page.getByRole('textbox', { name: 'Rename' })
  await vi.waitFor(() =>
    expect((field.element() as HTMLInputElement).selectionEnd).toBe('Report.final'.length),
  )
  await userEvent.keyboard('Plan/{Enter}')
  await vi.waitFor(() => expect(field).toHaveAccessibleDescription('A name cannot contain / or \\'))
  await userEvent.keyboard('{Backspace}{Enter}')
  await vi.waitFor(() => expect(renamed).toHaveBeenCalledWith({ id: 'Report.final', newName: 'Plan' }))
})

it('shows the file that was opened last, also when an earlier one is found late', async () => {
  const slow = Promise.withResolvers<unknown>()
  mainProcess.answer<{ ids: string[] }>('file.batch_get_physical_paths', ({ ids: [id] }) =>
    id === 'slow' ? slow.promise : { quick: '/quick.bin' },
  )
  mainProcess.answer('file.get_metadata', () => null)
  await renderPage(FilesPage)
  await row('slow').click()
  await row('quick').click()
  const header = page.getByTestId('file-preview-header')
  await expect.element(header).toHaveTextContent('quick.bin')
  slow.resolve({ slow: '/slow.bin' })
  await requestBatchedFileMutation('file.batch_trash', ['x'])
  await expect.element(header).toHaveTextContent('quick.bin')
})

it('writes kinds as people read them, and asks for many files in parts', async () => {
  expect(['', 'yml', 'pptx', 'heic', 'MD'].map(getFormatLabel)).toEqual(['—', 'YAML', 'PPT', 'HEIC', 'MD'])
  const ids = Array.from({ length: 201 }, (_, index) => `${index}`)
  expect((await requestBatchedFileMutation('file.batch_trash', ids)).succeeded).toEqual(ids)
  expect(asked.mock.calls.slice(-2).map(([, some]) => (some as string[]).length)).toEqual([200, 1])
})
