import { mainProcess } from '@renderer/services/testing'

import type { Topic } from '@shared/data/topic'
import { afterEach, expect, it } from 'vitest'
import { page } from 'vitest/browser'

import { renderPage } from '@renderer/shell/testing'

import { ChatPage } from './ChatPage'

afterEach(() => page.viewport(414, 896))

it('says that the list of conversations ends too early, and reads on when asked', async () => {
  const topic = (id: string) => ({ id, name: `Topic ${id}`, activeNodeId: null }) as Topic
  let isLocked = true
  mainProcess.serve('GET', '/pins', () => [])
  mainProcess.serve('GET', '/assistants', () => ({ items: [] }))
  mainProcess.serve('GET', '/topics', ({ params }) => {
    if (!params?.['cursor']) return { items: [topic('a')], nextCursor: 'b' }
    if (isLocked) throw new Error('locked')
    return { items: [topic('b')] }
  })
  await page.viewport(1000, 700)
  await renderPage(ChatPage, { url: '/app/chat?topicId=a' })
  const list = page.getByRole('navigation')
  const retry = list.getByRole('button', { name: 'Retry' })
  await expect.element(retry).toBeVisible()
  await expect.element(list.getByRole('treeitem', { name: 'Topic a', exact: true })).toBeVisible()

  isLocked = false
  await retry.click()
  await expect.element(list.getByRole('treeitem', { name: 'Topic b', exact: true })).toBeVisible()
  await expect.element(retry).not.toBeInTheDocument()
})

it('leads to the last conversation, unless another was chosen meanwhile', async () => {
  const topics = ['a', 'b'].map((id) => ({ id, name: `Topic ${id}`, activeNodeId: null }) as Topic)
  let answer: (latest: unknown) => void
  mainProcess.serve('GET', '/pins', () => [])
  mainProcess.serve('GET', '/assistants', () => ({ items: [] }))
  mainProcess.serve('GET', '/topics', () => ({ items: topics }))
  mainProcess.serve('GET', '/topics/latest', () => new Promise((resolve) => (answer = resolve)))
  await page.viewport(1000, 700)
  await renderPage(ChatPage, { url: '/app/chat' })
  const row = (id: string) => page.getByRole('treeitem', { name: `Topic ${id}`, exact: true })
  await expect.element(row('b')).toBeVisible()
  ;(row('b').element() as HTMLElement).click()
  answer!({ topic: topics[0] })
  await expect.element(row('b')).toHaveAttribute('aria-current', 'page')
  await expect.element(row('a')).not.toHaveAttribute('aria-current')
})
