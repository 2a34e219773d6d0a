import { mainProcess } from '@renderer/services/testing'

import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { MiniApp, UpdateMiniApp } from '@shared/data/miniApp'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderPage } from '@renderer/shell/testing'

import { MiniAppsPage } from './MiniAppsPage'

let stored: MiniApp[]
const app = (appId: string, more: Partial<MiniApp> = {}) =>
  ({
    appId,
    presetMiniAppId: appId,
    name: appId,
    url: 'https://a.example/',
    status: 'enabled',
    ...more,
  }) as MiniApp

beforeEach(() => {
  stored = [
    app('Pinned', { status: 'pinned' }),
    app('Garden', { presetMiniAppId: null }),
    app('Maps'),
    app('Radio', { status: 'disabled' }),
  ]
  mainProcess.answer('system.get_ip_country', () => 'DE')
  mainProcess.serve('GET', '/mini-apps', () => stored)
  for (const { appId } of stored) {
    mainProcess.serve('PATCH', `/mini-apps/${appId}`, ({ body }) => {
      stored = stored.map(
        (one) => (one.appId === appId ? { ...one, ...(body as UpdateMiniApp) } : one) as MiniApp,
      )
      return stored.find((one) => one.appId === appId)
    })
  }
})

const openPage = () => renderPage(MiniAppsPage, { url: '/app/mini-app', row: { isRepeatable: true } })
const statuses = () => stored.map(({ appId, status }) => `${appId} ${status}`)

it('hides, shows and swaps apps, but never moves pinned ones', async () => {
  await openPage()
  await page.getByRole('button', { name: 'Display' }).click()
  await page.getByRole('button', { name: 'Swap' }).click()
  await vi.waitFor(() =>
    expect(statuses()).toEqual(['Pinned pinned', 'Garden disabled', 'Maps disabled', 'Radio enabled']),
  )
  await page.getByRole('button', { name: 'Show Maps' }).click()
  await page.getByRole('button', { name: 'Hide Radio' }).click()
  await vi.waitFor(() => expect(statuses().slice(2)).toEqual(['Maps enabled', 'Radio disabled']))
  await page.getByRole('button', { name: 'Reset' }).click()
  await expect.element(page.getByText('No hidden apps')).toBeVisible()
  await vi.waitFor(() => expect(statuses().join()).not.toContain('disabled'))
})

it('adds an app only with a web address', async () => {
  const added = vi.fn()
  mainProcess.serve('POST', '/mini-apps', ({ body }) => {
    added(body)
    return body
  })
  await openPage()
  await page.getByRole('button', { name: 'Add app' }).click()
  await page.getByLabelText('Name').fill(' Home ')
  await page.getByLabelText('Address').fill('file:///etc/passwd')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/^Enter the whole address/)).toBeVisible()
  await page.getByLabelText('Address').fill(' http://nas.home/ ')
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(added).toHaveBeenCalledOnce())
  const logo = { kind: 'key', key: 'application' }
  expect(added.mock.calls[0]![0]).toMatchObject({ name: 'Home', url: 'http://nas.home/', logo })
})

it('says that an app was gone already when it is removed', async () => {
  mainProcess.serve('DELETE', '/mini-apps/Garden', () => {
    throw DataApiErrorFactory.notFound('MiniApp', 'Garden')
  })
  await openPage()
  await page.getByRole('button', { name: 'Garden' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('button', { name: 'Delete' }).click()
  await expect.element(page.getByText('This app no longer exists')).toBeVisible()
})
