import { mainProcess } from '@renderer/services/testing'

import { expect, it } from 'vitest'
import { page } from 'vitest/browser'

import { ToastHost } from '@renderer/components/kit'
import { renderUi } from '@renderer/components/kit/testing'

import { useStorageMonitorNotification } from './useStorageMonitorNotification'
import { useTopicNamingErrorNotification } from './useTopicNamingErrorNotification'

function Notices() {
  useStorageMonitorNotification()
  useTopicNamingErrorNotification()
  return <ToastHost />
}

it('warns once as long as the disk is full, and again the next time', async () => {
  await renderUi(<Notices />)
  const warning = page.getByText('Low disk space')
  for (let round = 0; round < 2; round++) {
    mainProcess.tellStorageHealth('low')
    mainProcess.tellStorageHealth('low')
    await expect.element(warning).toBeVisible()
    mainProcess.tellStorageHealth('ok')
    await expect.element(warning).not.toBeInTheDocument()
  }
})

it('tells a reason once, however many topics it keeps from their names', async () => {
  await renderUi(<Notices />)
  for (const message of ['no quota', 'no quota', 'no way']) {
    mainProcess.emit('ai.topic.naming_failed', { message })
  }
  await expect.element(page.getByText('no way')).toBeVisible()
  expect(page.getByText('no quota').elements()).toHaveLength(1)
})
