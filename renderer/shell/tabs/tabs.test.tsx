import { mainProcess } from '@renderer/services/testing'

import { useEffect, useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import {
  Button,
  Dialog,
  DialogContent,
  DialogTitle,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  UnsavedInput,
} from '@renderer/components/kit'
import { renderUi } from '@renderer/components/kit/testing'
import { cacheService } from '@renderer/services/cache/CacheService'
import { openRoute } from '@renderer/services/openRoute'

import { AppShell } from '../AppShell'
import { useMainWindowNavigation } from '../navigation/useMainWindowNavigation'
import { useTabSelfVisuals } from '../navigation/useTabSelfVisuals'
import { WindowShell } from '../window/WindowShell'
import { definePages, type PageRow } from './pages'
import { useRoutePath, useTabNavigate } from './useRoute'

const effects: string[] = []

function FormPage() {
  const path = useRoutePath()
  const navigate = useTabNavigate()
  const [isOpen, setIsOpen] = useState(false)
  const [answer, setAnswer] = useState('')
  useEffect(() => {
    effects.push(`${path} shown`)
    return () => void effects.push(`${path} hidden`)
  }, [path])
  return (
    <main>
      <p>At {path}</p>
      <input aria-label="Note" />
      <Button onClick={() => setIsOpen(true)}>Ask</Button>
      <Dialog open={isOpen} onOpenChange={setIsOpen}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Really?</DialogTitle>
          <UnsavedInput when={answer !== ''} />
          <input aria-label="Answer" value={answer} onChange={(event) => setAnswer(event.target.value)} />
          <input aria-label="Reason" />
        </DialogContent>
      </Dialog>
      <DropdownMenu>
        <DropdownMenuTrigger>More</DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuItem>Less</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <Button
        onClick={() => {
          navigate('/app/form/1')
          navigate('/app/form/2')
        }}
      >
        Go on twice
      </Button>
    </main>
  )
}

function SessionPage() {
  const navigate = useTabNavigate()
  useTabSelfVisuals({ titleKey: 'agent.session.new' })
  return <Button onClick={() => navigate('/app/agents?sessionId=2')}>Next session</Button>
}

const Glyph = () => <svg />
definePages([
  { path: '/app/chat', titleKey: 'title.notes', icon: Glyph, page: () => <p>The notes</p> },
  { path: '/app/agents', titleKey: 'title.agents', icon: Glyph, page: SessionPage },
  { path: '/app/form', titleKey: 'title.files', icon: Glyph, page: FormPage },
  { path: '/app/launchpad', titleKey: 'title.launchpad', icon: Glyph, page: () => <p>All places</p> },
  { path: '/settings', titleKey: 'title.settings', icon: Glyph, page: () => <p>All settings</p> },
] as unknown as PageRow[])

function MainWindow() {
  useMainWindowNavigation()
  return <AppShell />
}

async function openWindow() {
  mainProcess.answer('window.get_init_data', () => null)
  cacheService.setPersist('ui.tabs.session', { normalTabs: [], activeTabId: '' })
  await renderUi(
    <WindowShell tabs={{}}>
      <MainWindow />
    </WindowShell>,
  )
  await expect.element(page.getByText('The notes')).toBeVisible()
}

const tab = (name: string) => page.getByRole('tab', { name })
const shownTabs = () =>
  page
    .getByRole('tab')
    .elements()
    .map((element) => element.textContent)

it('keeps what was typed, in pages and in their dialogs, while another tab is seen', async () => {
  await openWindow()
  openRoute('/app/form')
  await page.getByLabelText('Note').fill('half a sentence')
  await page.getByRole('button', { name: 'Ask' }).click()
  await page.getByLabelText('Reason').fill('because')

  // A dialog holds up its own tab alone.
  await tab('Notes').click()
  await expect.element(page.getByText('The notes')).toBeVisible()
  expect(page.getByText('Really?').query()).not.toBeVisible()
  expect(effects).toEqual(['/app/form shown', '/app/form hidden'])

  await tab('Files').click()
  await expect.element(page.getByLabelText('Reason')).toHaveValue('because')
  await expect.element(page.getByLabelText('Reason')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByText('Really?')).not.toBeInTheDocument()
  await expect.element(page.getByLabelText('Note')).toHaveValue('half a sentence')
  await expect.element(page.getByRole('button', { name: 'Ask' })).toHaveFocus()

  await page.getByRole('button', { name: 'More' }).click()
  await tab('Notes').click()
  await expect.element(page.getByText('The notes')).toBeVisible()
  expect(page.getByRole('menuitem').query()).toBeNull()
})

it('asks before a tab in which something typed would be lost closes or goes elsewhere', async () => {
  await openWindow()
  openRoute('/app/form')
  await page.getByRole('button', { name: 'Ask' }).click()
  const answer = page.getByLabelText('Answer')
  await answer.fill('No')
  openRoute('/settings')
  await tab('Notes').click()
  await expect.element(page.getByText('The notes')).toBeVisible()

  await tab('Notes').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Close other tabs' }).click()
  await page.getByRole('button', { name: 'Keep editing' }).click()
  await expect.element(answer).toBeVisible()
  expect(shownTabs()).toEqual(['Notes', 'Files'])

  await answer.click()
  await userEvent.keyboard('{Control>}ww{/Control}')
  await page.getByRole('button', { name: 'Keep editing' }).click()
  await expect.element(page.getByText('Keep editing')).not.toBeInTheDocument()
  await expect.element(answer).toHaveValue('No')

  await tab('Notes').click()
  openRoute('/app/form/2')
  await page.getByRole('button', { name: 'Keep editing' }).click()
  await expect.element(answer).toBeVisible()

  await tab('Notes').click()
  await tab('Files').click({ button: 'middle' })
  await page.getByRole('button', { name: 'Discard' }).click()
  await expect.element(page.getByText('The notes')).toBeVisible()
  expect(shownTabs()).toEqual(['Notes'])
})

it('follows quick steps of a page and addresses from outside, in hidden tabs too', async () => {
  await openWindow()
  openRoute('/app/form')
  await page.getByRole('button', { name: 'Go on twice' }).click()
  await expect.element(page.getByText('At /app/form/2')).toBeVisible()
  const stored = () => cacheService.getPersist('ui.tabs.session').normalTabs.map(({ url }) => url)
  await vi.waitFor(() => expect(stored()).toEqual(['/app/chat', '/app/form/2']))

  openRoute('/settings/provider')
  await tab('Notes').click()
  mainProcess.emit('navigation.open_route_requested', { to: '/settings/system' })
  await expect.element(page.getByText('All settings')).toBeVisible()
  await vi.waitFor(() => expect(stored()).toEqual(['/app/chat', '/app/form/2', '/settings/system']))
  expect(page.getByText('At /app/form/2').query()).not.toBeVisible()
})

it('gives a hidden tab the name that its conversation gets', async () => {
  await openWindow()
  openRoute('/app/chat?topicId=7')
  openRoute('/app/form')
  mainProcess.serve('GET', '/topics/7', () => ({ name: 'Sleep and tea' }))
  mainProcess.tellDataChange([{ endpoint: '/topics/:topicId', entityIds: ['7'] }])
  await expect.element(tab('Sleep and tea')).toBeVisible()
})

it('takes the name of a conversation from the tab that goes on to another one', async () => {
  await openWindow()
  openRoute('/app/agents?sessionId=1')
  await expect.element(tab('New session')).toBeVisible()
  mainProcess.serve('GET', '/agent-sessions/1', () => ({ name: 'Sleep and tea' }))
  mainProcess.tellDataChange([{ endpoint: '/agent-sessions/:sessionId', entityIds: ['1'] }])
  await expect.element(tab('Sleep and tea')).toBeVisible()
  await page.getByRole('button', { name: 'Next session' }).click()
  await expect.element(tab('New session')).toBeVisible()
})

it('is at home on the keyboard', async () => {
  await openWindow()
  openRoute('/app/form')
  await expect.element(page.getByText('At /app/form')).toBeVisible()
  tab('Files').element().focus()
  await userEvent.keyboard('{ArrowLeft}{Enter}')
  await expect.element(page.getByText('The notes')).toBeVisible()
  await expect.element(tab('Notes')).toHaveFocus()
  await userEvent.keyboard('{Control>}w{/Control}')
  expect(shownTabs()).toEqual(['Files'])
  const said = () => document.querySelector('body > [aria-live]')?.textContent.trim()
  await expect.poll(said).toBe('Files')
  await page.getByLabelText('Note').click()
  openRoute('/settings')
  await expect.element(page.getByText('All settings')).toBeVisible()
  await userEvent.keyboard('{Control>}w{/Control}')
  await expect.element(page.getByLabelText('Note')).toHaveFocus()
  await expect.poll(said).toBe('Files')
  // On a Greek keyboard.
  document.activeElement!.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'ς', code: 'KeyW', ctrlKey: true, bubbles: true, cancelable: true }),
  )
  await expect.element(page.getByText('All places')).toBeVisible()
  expect(shownTabs()).toEqual(['Launchpad'])
})

it('begins with the launchpad after the window has hung, and what it showed sleeps', async () => {
  mainProcess.answer('window.get_init_data', () => null)
  const chat = { id: 'heavy', type: 'route', url: '/app/chat', title: '' } as const
  cacheService.setPersist('ui.tabs.session', { normalTabs: [chat], activeTabId: 'heavy' })
  cacheService.setShared('ui.tabs.has_failed', true)
  await renderUi(
    <WindowShell tabs={{}}>
      <MainWindow />
    </WindowShell>,
  )
  await expect.element(page.getByText('All places')).toBeVisible()
  expect(page.getByText('The notes').query()).toBeNull()
  expect(cacheService.getShared('ui.tabs.has_failed')).toBeUndefined()
  await tab('Notes').click()
  await expect.element(page.getByText('The notes')).toBeVisible()
})
