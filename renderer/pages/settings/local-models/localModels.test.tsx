import type { LocalModelKind, LocalModelStatusInfo } from '@shared/data/localModel'
import { beforeEach, expect, it } from 'vitest'
import { page } from 'vitest/browser'

import { mainProcess } from '@renderer/services/testing'
import { renderPage } from '@renderer/shell/testing'

import { SettingsPage } from '../SettingsPage'

const open = async (states: Record<LocalModelKind, LocalModelStatusInfo>) => {
  mainProcess.answer('local_model.get_status', ({ model }) => states[model])
  await renderPage(SettingsPage, { url: '/settings/local-models', row: { path: '/settings' } })
}
const tell = (info: LocalModelStatusInfo & { percent: number }) =>
  mainProcess.emit('local_model.download_progress', { model: 'embedding', ...info })
const card = page.getByRole('listitem').filter({ hasText: 'Local embedding model' })

beforeEach(() => {
  mainProcess.answer('system.get_native_theme', () => 'light')
  mainProcess.answer('app.get_info', () => ({}))
})

it('follows a download to its end, and says why a model stays', async () => {
  const finished = Promise.withResolvers<'ready'>()
  mainProcess.answer('local_model.download', () => finished.promise)
  mainProcess.answer('local_model.remove', () => ({ removed: false }))
  await open({
    embedding: { status: 'error', errorCode: 'incomplete_cache' },
    ocr: { status: 'unsupported' },
  })
  await expect.element(card.getByText(/files are incomplete/)).toBeVisible()
  await expect.element(page.getByText('Local models do not run on this computer')).toBeVisible()
  await card.getByRole('button', { name: 'Download' }).click()
  tell({ status: 'downloading', percent: 41.9 })
  await expect.element(card.getByRole('progressbar')).toHaveAttribute('aria-valuenow', '41')
  tell({ status: 'ready', percent: 0 })
  finished.resolve('ready')
  await card.getByRole('button', { name: 'Remove' }).click()
  await expect.element(card.getByText(/in use/)).toBeVisible()
})

it('says once where nothing runs', async () => {
  await open({ embedding: { status: 'unsupported' }, ocr: { status: 'unsupported' } })
  await expect.element(page.getByRole('status')).toHaveTextContent('Local models do not run on this computer')
  expect(
    page.getByRole('listitem').filter({ hasText: 'Local model for text in pictures' }).elements(),
  ).toEqual([])
})
