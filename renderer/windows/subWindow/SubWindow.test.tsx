import { mainProcess } from '@renderer/services/testing'

import '../main/pages'

import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { SubWindowInitData } from '@shared/ipc/window'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import { TabStore } from '@renderer/shell/tabs/TabStore'
import { urlForTopic } from '@renderer/shell/navigation/conversationRoute'
import { WindowShell } from '@renderer/shell/window/WindowShell'

import { SubWindow } from './SubWindow'

it('says that its conversation can not be read, and closes when there is none any more', async () => {
  const tab: SubWindowInitData = { tabId: 'a', type: 'route', url: urlForTopic('1'), title: 'Greetings' }
  const close = vi.fn()
  mainProcess.answer('window.get_init_data', () => tab)
  mainProcess.answer('window.close', close)
  mainProcess.serve('GET', '/topics/1', () => {
    throw new Error('locked')
  })
  await renderUi(
    <WindowShell tabs={{ initialDefaultTab: null, includePinnedTabs: false }}>
      <SubWindow />
    </WindowShell>,
  )
  const retry = page.getByRole('button', { name: 'Retry' })
  await expect.element(retry).toBeVisible()
  expect(close).not.toHaveBeenCalled()

  mainProcess.serve('GET', '/topics/1', () => {
    throw DataApiErrorFactory.notFound('Topic', '1')
  })
  await retry.click()
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce())
})

it('keeps its tab when a page opens another one', async () => {
  const detach = vi.fn()
  mainProcess.answer('tab.detach', detach)
  const tabs = new TabStore({ initialDefaultTab: null, includePinnedTabs: false })
  const own = tabs.openTab('/app/mini-app')
  tabs.openTab('/app/mini-app/claude', { id: 'claude' })
  expect(tabs.getList()).toMatchObject({ activeTabId: own, normalTabs: [{ id: own }] })
  await vi.waitFor(() => expect(detach).toHaveBeenCalledOnce())
  expect(detach.mock.calls[0]![0]).toMatchObject({ id: 'claude', url: '/app/mini-app/claude' })
})
