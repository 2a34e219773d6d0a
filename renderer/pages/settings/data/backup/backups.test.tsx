import { mainProcess } from '@renderer/services/testing'

import { expect, it } from 'vitest'
import { page } from 'vitest/browser'

import { PopupHost } from '@renderer/components/kit'
import { renderUi } from '@renderer/components/kit/testing'

import { BackupManagerPopup } from './BackupManagerPopup'
import { LocalFolder } from './LocalFolder'
import { NutstorePathPopup } from './NutstorePathPopup'
import { RestorePopup } from './RestorePopup'

it('can delete the rest when one of several backups could not be deleted', async () => {
  let names = ['one.zip', 'two.zip', 'three.zip']
  let isLocked = true
  mainProcess.answer('backup.list', () => names.map((fileName) => ({ fileName, modifiedTime: '', size: 1 })))
  mainProcess.answer<{ fileName: string }>('backup.delete', ({ fileName }) => {
    if (!names.includes(fileName)) throw new Error('gone already')
    if (fileName === 'two.zip' && isLocked) throw new Error('locked')
    names = names.filter((name) => name !== fileName)
  })
  await renderUi(<PopupHost />)
  void BackupManagerPopup.show({ target: 'local' })
  await expect.element(page.getByText('three.zip')).toBeVisible()
  await page.getByRole('checkbox').first().click()
  const deleteSelected = async () => {
    await page.getByRole('button', { name: 'Delete selected' }).click()
    await page.getByRole('dialog').last().getByRole('button', { name: 'Delete', exact: true }).click()
  }
  await deleteSelected()
  await expect.element(page.getByText('one.zip')).not.toBeInTheDocument()
  expect(names).toEqual(['two.zip', 'three.zip'])
  isLocked = false
  await deleteSelected()
  await expect.element(page.getByText('three.zip')).not.toBeInTheDocument()
  expect(names).toEqual([])
  BackupManagerPopup.hide()
})

it.each([
  ['none', [], 10],
  ['some, which may be wanted back', [{ fileName: 'old.zip', modifiedTime: '', size: 1 }], 0],
])(
  'switches backups on with their folder, where old ones go later if there are %s now',
  async (_, files, kept) => {
    mainProcess.setPreference('data.backup.local.dir', '')
    mainProcess.setPreference('data.backup.local.sync_interval', 0)
    mainProcess.setPreference('data.backup.local.max_backups', 0)
    Object.assign(window.api, {
      select: async () => '/backups',
      resolvePath: async (path: string) => path,
      isPathInside: async () => false,
      hasWritePermission: async () => true,
    })
    mainProcess.answer('app.get_info', () => ({ appDataPath: '/data', installPath: '/program' }))
    mainProcess.answer('backup.list', () => files)
    await renderUi(<LocalFolder />)
    await page.getByRole('button').last().click()
    await expect.poll(() => mainProcess.preferences['data.backup.local.sync_interval']).toBe(24 * 60)
    expect(mainProcess.preferences['data.backup.local.max_backups']).toBe(kept)
  },
)

it('asks who made a backup, then for its passphrase until it is right, and can do without that', async () => {
  const tried: unknown[] = []
  mainProcess.answer('backup.restore', (input) => {
    tried.push(input)
    return { needs: 'passphrase', wasWrong: false }
  })
  mainProcess.answer('backup.continue_restore', (input) => {
    tried.push(input)
    return { needs: 'passphrase', wasWrong: true }
  })
  mainProcess.answer('backup.cancel_restore', () => void tried.push('cancelled'))
  await renderUi(<PopupHost />)
  const source = { target: 'local', fileName: 'one.zip' } as const
  const answer = RestorePopup.show({ source })
  const restore = page.getByRole('button', { name: 'Restore', exact: true })
  await expect.element(restore).toBeDisabled()
  await page.getByRole('radio', { name: /^Yes/ }).click()
  await restore.click()
  await page.getByLabelText('Passphrase', { exact: true }).fill('guess')
  await restore.click()
  await expect.element(page.getByText('This is not the passphrase of this backup')).toBeVisible()
  await page.getByRole('button', { name: 'Restore without API keys' }).click()
  await expect.poll(() => tried).toEqual([{ ...source, isOwn: true }, { passphrase: 'guess' }, {}])
  await expect.element(page.getByRole('button', { name: 'Restore without API keys' })).toBeEnabled()
  await page.getByRole('button', { name: 'Close' }).click()
  await answer
  expect(tried.at(-1)).toBe('cancelled')
})

it('chooses a folder of Nutstore by going into it, also into a new one', async () => {
  const places = ['/papers/', '/papers/old/', '/letter.txt']
  mainProcess.answer<{ folder: string }>('backup.list_nutstore_folder', ({ folder }) =>
    places
      .map((place) => ({ filename: place.replace(/\/$/, ''), isFolder: place.endsWith('/') }))
      .filter(({ filename }) => (filename.slice(0, filename.lastIndexOf('/')) || '/') === folder)
      .map(({ filename, isFolder }) => ({
        filename,
        basename: filename.split('/').at(-1)!,
        lastmod: '',
        size: 0,
        type: isFolder ? 'directory' : 'file',
      })),
  )
  mainProcess.answer<{ folder: string }>(
    'backup.create_nutstore_folder',
    ({ folder }) => void places.push(`${folder}/`),
  )
  await renderUi(<PopupHost />)
  const answer = NutstorePathPopup.show()
  await page.getByRole('button', { name: 'papers' }).click()
  await expect.element(page.getByRole('button', { name: 'old' })).toBeVisible()
  await page.getByRole('button', { name: 'Back' }).click()
  await expect.element(page.getByRole('button', { name: 'papers' })).toBeVisible()
  await expect.element(page.getByText('letter.txt')).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'New folder' }).click()
  await page.getByRole('textbox', { name: 'New folder' }).fill('backups')
  await page.getByRole('button', { name: 'Create' }).click()
  await expect.element(page.getByText('Current folder: /backups')).toBeVisible()
  await page.getByRole('button', { name: 'OK' }).click()
  expect(await answer).toBe('/backups')
})
