import '@renderer/services/testing'

import { Profiler } from 'react'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import {
  type MessageListItem,
  MessageListProvider,
  type MessageListState,
} from '@renderer/components/message-list'
import { cacheService } from '@renderer/services/cache/CacheService'

import { MessageGroupLayer } from './MessageGroupLayer'

const message = (id: string, role: 'user' | 'assistant') =>
  ({ id, role, topicId: 't', parentId: null, status: 'success', createdAt: '' }) as MessageListItem

it('draws no message again because a turn begins or ends', async () => {
  const items = [message('question', 'user'), message('answer', 'assistant')]
  const state = {
    messages: [...items, message('next question', 'user')],
    partsByMessageId: Object.fromEntries(items.map(({ id }) => [id, [{ type: 'text', text: id }]])),
    getMessageActivityState: () => ({ isProcessing: false }),
  } as unknown as MessageListState
  const onDraw = vi.fn()
  const onLayoutChange = () => {}
  await renderUi(
    <MessageListProvider value={{ state, actions: {}, meta: { selectionLayer: false } }}>
      <Profiler id="messages" onRender={onDraw}>
        {items.map((item) => (
          <MessageGroupLayer key={item.id} group={[item.id, [item]]} onLayoutChange={onLayoutChange} />
        ))}
      </Profiler>
    </MessageListProvider>,
  )
  await expect.element(page.getByText('answer')).toBeVisible()
  const toolbars = () => document.querySelectorAll('[data-ui~="chat.message-toolbar"]')
  await vi.waitFor(() => expect(toolbars()).toHaveLength(2))
  onDraw.mockClear()
  const turn = { turnId: '1', activeExecutions: [], awaitingApprovalAnchors: [] }
  for (const status of ['pending', 'streaming', 'done'] as const) {
    cacheService.setShared('topic.stream.statuses.t', { ...turn, status })
    await new Promise((resolve) => requestAnimationFrame(resolve))
  }
  expect(onDraw).not.toHaveBeenCalled()
})
