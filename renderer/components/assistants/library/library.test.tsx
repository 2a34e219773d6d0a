import { mainProcess } from '@renderer/services/testing'

import type { DataRequest } from '@shared/data/api/transport'
import type { Skill } from '@shared/data/skill'
import { beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { CommandContextKeyProvider, CommandProvider } from '@renderer/command'
import { ToastHost } from '@renderer/components/kit'
import { renderUi } from '@renderer/components/kit/testing'

import { type CatalogKind, ResourceCatalogView } from '.'

const show = (kind: CatalogKind) =>
  renderUi(
    <CommandContextKeyProvider>
      <CommandProvider>
        <ResourceCatalogView resourceType={kind} />
        <ToastHost />
      </CommandProvider>
    </CommandContextKeyProvider>,
  )

beforeEach(() => {
  mainProcess.serve('GET', '/assistants', () => ({ items: [], total: 0, page: 1 }))
  mainProcess.serve('GET', '/groups', () => [])
  mainProcess.serve('GET', '/skills', () => [])
  mainProcess.answer('skill.reconcile', () => undefined)
})

const importFile = async (content: unknown): Promise<void> => {
  await show('assistant')
  await page.getByRole('button', { name: 'Import' }).click()
  await expect.element(page.getByText('Choose a file or drop it here')).toBeVisible()
  await page
    .elementLocator(document.querySelector('input[type=file]')!)
    .upload(new File([JSON.stringify(content)], 'all.json', { type: 'application/json' }))
}
const record = (name: string, more?: object) => ({ name, prompt: `Be ${name}`, ...more })
const created = vi.fn<(request: DataRequest) => unknown>()
beforeEach(() => {
  created.mockReset().mockImplementation(({ body }) => {
    const { name } = body as { name: string }
    if (name === 'Bob') throw new Error('locked')
    return { id: name, name }
  })
  mainProcess.serve('POST', '/assistants/import', created)
})

it('imports every assistant that the service takes, and names the one that it refuses', async () => {
  await importFile([record('Ann', { group: ['Work', 'Home'] }), record('Bob'), record('Cid', { emoji: '' })])
  const result = page.getByRole('dialog').getByRole('alert')
  await expect.element(result).toHaveTextContent('2 imported, 1 failed. Bob: Internal error: locked')
  expect(created.mock.calls.map(([{ body }]) => body)).toMatchObject([
    { name: 'Ann', groupName: 'Work' },
    { name: 'Bob' },
    { name: 'Cid', emoji: '🤖', description: '' },
  ])
})

it('imports nothing of a file in which one has no prompt', async () => {
  await importFile([record('Ann'), { name: 'Bob', prompt: ' ' }])
  await expect
    .element(page.getByRole('dialog').getByRole('alert'))
    .toHaveTextContent('Nothing was imported: “Bob” has no instructions')
  expect(created).not.toHaveBeenCalled()
})

it('installs what is dropped on the skills, and says why it refuses the rest', async () => {
  const paths = { getPathForFile: ({ name }: File) => Promise.resolve(`/tmp/${name}`) }
  Object.assign(window.api, { file: paths })
  mainProcess.answer<{ path: string }>('file.get_metadata', ({ path }) => ({
    kind: path.endsWith('tides') ? 'directory' : 'file',
  }))
  const installed: string[] = []
  const install = (path: string): Partial<Skill> => ({ name: `Skill ${installed.push(path)}` })
  mainProcess.answer<{ zipFilePath: string }>('skill.install_from_zip', (input) => install(input.zipFilePath))
  mainProcess.answer<{ directoryPath: string }>('skill.install_from_directory', (input) =>
    install(input.directoryPath),
  )
  await show('skill')
  const dataTransfer = new DataTransfer()
  for (const name of ['PDF.ZIP', 'notes.txt', 'tides']) dataTransfer.items.add(new File(['x'], name))
  page
    .getByText('No skills in the library yet')
    .element()
    .dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))

  const dialog = page.getByRole('dialog')
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('Skills installed: 2 of 3. Failed: 1.')
  expect(installed).toEqual(['/tmp/PDF.ZIP', '/tmp/tides'])
  const rows = dialog.getByRole('listitem').elements()
  expect(rows.map(({ textContent }) => textContent)).toEqual([
    'Skill 1',
    'notes.txtOnly folders and ZIP files can be installed',
    'Skill 2',
  ])
})
