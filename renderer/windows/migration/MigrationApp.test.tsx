import '@renderer/styles/index.css'

import { beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'

import { initEarlyTexts } from '@renderer/shell/window/earlyWindow'
import type { ChannelListener } from '@shared/ipc/bridge'
import type { MigrationProgress } from '@shared/ipc/migration'

import { MigrationApp } from './MigrationApp'
import { packs } from './texts'

await initEarlyTexts(packs)

const start: MigrationProgress = {
  stage: 'introduction',
  folder: '/home/me/old',
  overallProgress: 0,
  migrators: [],
}
let tell: (channel: string, value?: unknown) => void
const invoke = vi.fn(async (channel: string, _value?: unknown): Promise<unknown> =>
  channel === 'migration:GetProgress' ? start : undefined,
)

beforeEach(async () => {
  invoke.mockClear()
  const listeners = new Map<string, ChannelListener>()
  const on = (channel: string, listener: ChannelListener) => {
    listeners.set(channel, listener)
    return () => {}
  }
  tell = (channel, value) => listeners.get(channel)!({}, value as never)
  window.runtime = { ipc: { invoke, on }, process: { platform: 'linux', env: {} } } as never
  await render(<MigrationApp />)
  await expect.element(page.getByText('/home/me/old')).toBeVisible()
})

const progress = (news: Partial<MigrationProgress>) => tell('migration:Progress', { ...start, ...news })
const press = (name: string) => page.getByRole('button', { name, exact: true }).click()

it('takes everything over, and says what is different then', async () => {
  await press('Take over my data')
  expect(invoke).toHaveBeenLastCalledWith('migration:StartMigration')
  const migrators = [{ id: 'chat', name: 'Conversations', status: 'running' as const }]
  progress({ stage: 'migration', overallProgress: 41.7, migrators })
  const bar = page.getByRole('progressbar', { name: 'Taking over your data' })
  await expect.element(bar).toHaveAttribute('aria-valuenow', '41')

  tell('migration:CloseRequested')
  await press('Continue')
  expect(invoke).not.toHaveBeenCalledWith('migration:CloseWindow')

  const entry = {
    subject: 'Files',
    reason: 'They were gone.',
    isLeftOut: true,
    count: 2,
    names: ['a.txt', 'b.txt'],
  }
  const summary = { itemsProcessed: 12_345, durationMs: 200_000 }
  progress({ stage: 'completed', overallProgress: 100, migrators, report: [entry], summary })
  await expect.element(page.getByText('12,345 records in 3 minutes')).toBeVisible()
  await expect.element(page.getByText('a.txt · b.txt')).toBeVisible()
  await press('Open Vorelith')
  expect(invoke).toHaveBeenLastCalledWith('migration:Restart')
})

it('asks before it leaves old data, or copies them while the old program runs', async () => {
  await press('Start without it')
  await press('Cancel')
  expect(invoke).not.toHaveBeenCalledWith('migration:SkipMigration')

  for (const doubt of ['still_running', 'incomplete'] as const) {
    progress({ doubt, error: 'Wait a moment.' })
    await press('Take over anyway')
    expect(invoke).toHaveBeenLastCalledWith('migration:StartMigration', doubt)
  }
})
