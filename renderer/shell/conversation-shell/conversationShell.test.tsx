import '@renderer/services/testing'

import { useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderPage } from '../testing'
import {
  ConversationShell,
  type RightPanelCapability,
  RightPanelProvider,
  RightPanelShortcut,
  RightPanelViewport,
} from '.'

const panel = (
  id: string,
  isOffered = (_topic: string) => true,
): RightPanelCapability<{ topic: string }> => ({
  resolve: ({ topic }) => ({
    id,
    instanceKey: topic,
    title: `Panel ${id}`,
    canMaximize: true,
    readiness: isOffered(topic) ? 'ready' : 'unavailable',
  }),
  component: ({ scope }) => <input aria-label={`${id} of ${scope.topic}`} />,
})
const panels = [panel('map'), panel('trace', (topic) => topic !== 'two')]

function ShellPage() {
  const [scope, setScope] = useState({ topic: 'one' })
  const [isCollapsed, setIsCollapsed] = useState(false)
  return (
    <RightPanelProvider capabilities={panels} scope={scope} defaultPanelId="map">
      <ConversationShell
        pane={<nav>List</nav>}
        paneOpen={!isCollapsed}
        onPaneAutoCollapseChange={setIsCollapsed}
        topRightTool={['map', 'trace'].map((id) => (
          <RightPanelShortcut key={id} tab={id} label={id} icon="i" tooltip={false} />
        ))}
        showTopRightToolWhenPaneOpen
        topBar={<button onClick={() => setIsCollapsed(false)}>Show it</button>}
        center={<button onClick={() => setScope({ topic: 'two' })}>Other topic</button>}
        rightPane={<RightPanelViewport />}
      />
    </RightPanelProvider>
  )
}

afterEach(() => page.viewport(414, 896))

it('keeps each panel as it was left, for as long as it can be shown', async () => {
  await page.viewport(1000, 600)
  await renderPage(ShellPage)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const field = (name: string) => page.getByRole('textbox', { name })

  await button('map').click()
  await field('map of one').fill('kept')
  await button('trace').click()
  await expect.element(field('trace of one')).toBeVisible()
  await expect.element(field('map of one')).not.toBeInTheDocument()
  await button('map').click()
  await expect.element(field('map of one')).toHaveValue('kept')

  await button('Maximize').click()
  await expect.element(button('trace')).not.toBeInTheDocument()
  await button('Restore size').click()
  await button('trace').click()
  await button('Other topic').click()
  await expect.element(button('trace')).not.toBeInTheDocument()
  await expect.element(page.getByRole('heading')).not.toBeInTheDocument()
  await userEvent.keyboard('{Control>}]{/Control}')
  await expect.element(field('map of two')).toHaveValue('')
})

it('gives the room of the list to the right pane where both are too much', async () => {
  await page.viewport(800, 600)
  await renderPage(ShellPage)
  const list = page.getByText('List')
  await expect.element(list).toBeVisible()
  await page.getByRole('button', { name: 'map', exact: true }).click()
  await expect.element(list).not.toBeVisible()
  await page.getByRole('button', { name: 'Close panel' }).click()
  await expect.element(list).toBeVisible()
  await vi.waitFor(() => expect(document.querySelector('[data-phase=closed]')).not.toBeNull())

  await page.viewport(600, 600)
  await expect.element(list).not.toBeVisible()
  await page.getByText('Show it').click()
  await expect.element(list).toBeVisible()
  await page.getByRole('button', { name: 'map', exact: true }).click()
  await expect.element(list).not.toBeVisible()
  await page.getByText('Show it').click()
  await expect.element(list).toBeVisible()
  await vi.waitFor(() => expect(document.querySelector('[data-phase=closed]')).not.toBeNull())
})
