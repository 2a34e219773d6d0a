import { mainProcess } from '@renderer/services/testing'

import type { DataRequest } from '@shared/data/api/transport'
import type { Topic } from '@shared/data/topic'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { CommandContextKeyProvider, CommandProvider } from '@renderer/command'
import { DialogPortalContainerProvider } from '@renderer/components/kit'
import { renderUi } from '@renderer/components/kit/testing'

import { TopicList } from './TopicList'

it('renames a topic without opening it, and opens the next when one is deleted', async () => {
  const renamed = vi.fn(({ body }: DataRequest) => body)
  mainProcess.serve('GET', '/pins', () => [])
  mainProcess.serve('PATCH', '/topics/a', renamed)
  mainProcess.serve('PATCH', '/topics/b', renamed)
  mainProcess.serve('DELETE', '/topics/a', () => undefined)
  const topics = ['a', 'b'].map((id) => ({ id, name: `Topic ${id}`, activeNodeId: null }) as Topic)
  const onOpen = vi.fn()
  await renderUi(
    <CommandContextKeyProvider>
      <CommandProvider>
        {/* Menus in a tab leave its page in use, so that a press on their button reaches the row, too. */}
        <DialogPortalContainerProvider container={null} page={document.body}>
          <div className="flex h-96">
            <TopicList topics={topics} activeId="a" onOpen={onOpen} onNewTopic={() => {}} />
          </div>
        </DialogPortalContainerProvider>
      </CommandProvider>
    </CommandContextKeyProvider>,
  )
  const row = (id: string) => page.getByRole('treeitem', { name: `Topic ${id}`, exact: true })
  const press = async (id: string, keys: string) => {
    ;(row(id).element() as HTMLElement).focus()
    await userEvent.keyboard(keys)
  }

  await press('b', '{F2}New name{Enter}')
  await expect.element(row('b')).toHaveFocus()
  await vi.waitFor(() => expect(renamed.mock.lastCall?.[0].body).toMatchObject({ name: 'New name' }))
  await row('b').hover()
  await page.getByRole('button', { name: 'More: Topic b' }).click()
  await userEvent.keyboard('{Escape}')
  expect(onOpen).not.toHaveBeenCalled()

  // The open one, from wherever the keyboard is.
  ;(document.activeElement as HTMLElement).blur()
  await userEvent.keyboard('{F2}Open one{Enter}')
  await vi.waitFor(() => expect(renamed.mock.lastCall?.[0].body).toMatchObject({ name: 'Open one' }))

  await press('a', '{Delete}')
  await vi.waitFor(() => expect(onOpen).toHaveBeenCalledExactlyOnceWith('b'))
})

it('puts an assistant above another one when its name is dragged there, and keeps folded what was folded', async () => {
  const reordered = vi.fn(({ body }: DataRequest) => body)
  const assistants = ['a', 'b'].map((id) => ({ id, name: `Assistant ${id}`, emoji: '💬' }))
  mainProcess.serve('GET', '/pins', () => [])
  mainProcess.serve('GET', '/groups', () => [])
  mainProcess.serve('GET', '/assistants', () => ({ items: assistants, total: 2, page: 1 }))
  mainProcess.serve('PATCH', '/assistants/b/order', reordered)
  const topics = ['a', 'b'].map((id) => ({ id, name: `Topic ${id}`, assistantId: id, orderKey: id }))
  const list = (
    <CommandContextKeyProvider>
      <CommandProvider>
        <div className="flex h-96">
          <TopicList topics={topics as Topic[]} activeId="a" onOpen={() => {}} onNewTopic={() => {}} />
        </div>
      </CommandProvider>
    </CommandContextKeyProvider>
  )
  const screen = await renderUi(list)
  const header = (id: string) => page.getByRole('treeitem', { name: `Assistant ${id}`, exact: true })
  await header('b').dropTo(header('a'), {
    steps: 50,
    sourcePosition: { x: 40, y: 20 },
    targetPosition: { x: 40, y: 10 },
  })
  await vi.waitFor(() => expect(reordered.mock.lastCall?.[0].body).toEqual({ before: 'a' }))

  ;(header('b').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(header('b')).toHaveAttribute('aria-expanded', 'false')
  await screen.unmount()
  await renderUi(list)
  await expect.element(header('b')).toHaveAttribute('aria-expanded', 'false')
  await expect.element(header('a')).toHaveAttribute('aria-expanded', 'true')
})
