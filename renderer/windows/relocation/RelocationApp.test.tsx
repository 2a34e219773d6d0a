import '@renderer/styles/index.css'

import { beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'

import { initEarlyTexts } from '@renderer/shell/window/earlyWindow'
import type { ChannelListener } from '@shared/ipc/bridge'
import type { RelocationProgress } from '@shared/ipc/userData'

import { RelocationApp } from './RelocationApp'
import { packs } from './texts'

await initEarlyTexts(packs)

const paths = { from: '/home/me/.config/vorelith', to: '/media/disk/vorelith' }
const at = (
  stage: RelocationProgress['stage'],
  more: Partial<RelocationProgress> = {},
): RelocationProgress => ({
  ...paths,
  stage,
  bytesCopied: 0,
  bytesTotal: 0,
  ...more,
})

let answerFirst: (progress?: RelocationProgress) => void
let tell: (progress: RelocationProgress) => void
const restart = vi.fn(async () => {})

beforeEach(() => {
  const first = Promise.withResolvers<unknown>()
  answerFirst = first.resolve
  const ipc = {
    invoke: (channel: string) => (channel === 'relocation:Restart' ? restart() : first.promise),
    on: (_channel: string, listener: ChannelListener) => {
      tell = (progress) => listener({}, progress as never)
      return () => {}
    },
  }
  window.runtime = { ipc, process: { platform: 'linux', env: {} } } as never
})

it('follows the move to its end and restarts when asked', async () => {
  await render(<RelocationApp />)
  await expect.element(page.getByText('Preparing…')).toBeVisible()
  expect(page.getByText(paths.to).query()).toBeNull()

  answerFirst(at('preparing'))
  await expect.element(page.getByText(paths.to)).toBeVisible()
  tell(at('committing'))
  await expect.element(page.getByText('Finishing…')).toBeVisible()
  tell(at('completed'))
  await page.getByRole('button', { name: 'Restart now' }).click()
  expect(restart).toHaveBeenCalledOnce()
})

it('trusts news more than an older answer that comes late', async () => {
  await render(<RelocationApp />)
  tell(at('failed', { error: 'ENOSPC: no space left' }))
  answerFirst(at('preparing'))
  await expect.element(page.getByText('ENOSPC: no space left')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Restart' })).toBeVisible()
})

it.each([
  [1, 3, '33%'],
  [2, 3, '67%'],
  [5, 3, '100%'],
  [-1, 3, '0%'],
  [1, 0, undefined],
])('shows %i of %i bytes as %s', async (bytesCopied, bytesTotal, percent) => {
  await render(<RelocationApp />)
  tell(at('copying', { bytesCopied, bytesTotal }))
  const bar = page.getByRole('progressbar', { name: 'Copying your data…' })
  await expect.element(bar).toBeVisible()
  if (percent) await expect.element(page.getByText(percent, { exact: true })).toBeVisible()
  else await expect.element(bar).not.toHaveAttribute('aria-valuenow')
})
