import type { Message } from '@shared/data/message'
import type { Topic } from '@shared/data/topic'
import type { Page } from 'playwright-core'

import { addProvider } from './addProvider'
import { askDataApi } from './askDataApi'

const TEXT = `Some **bold** words and a list:

- one thing that needs a few more words
- another one, with \`code\` in it

And a paragraph that goes on for a while, as answers do, until the line is full and the next one begins.`
export const ANSWER = `${TEXT}\n\n\`\`\`ts\nexport const answer = compute(42)\n\`\`\`\n\n`

export interface Chats {
  /** A topic with so many messages, and the id of the last one. */
  write(name: string, messages: number): Promise<{ id: string; lastMessageId: string | null }>
}

/** Connects a page to a model server, past the set-up, and fills it with conversations. */
export async function prepareChats(page: Page, serverUrl: string): Promise<Chats> {
  const ask = <Answer>(method: string, path: string, body?: unknown): Promise<Answer> =>
    askDataApi(page, method, path, body)
  await addProvider(page, serverUrl)
  const { items: assistants } = await ask<{ items: { id: string }[] }>('GET', '/assistants')
  const assistantId = assistants[0]!.id
  await ask('PATCH', `/assistants/${assistantId}`, { modelId: 'mine::gpt-4o' })

  return {
    async write(name, messages) {
      const { id } = await ask<Topic>('POST', '/topics', { name, assistantId })
      let parentId: string | null = null
      for (let index = 0; index < messages; index++) {
        const message: Message = await ask('POST', `/topics/${id}/messages`, {
          parentId,
          role: index % 2 ? 'assistant' : 'user',
          status: 'success',
          data: { parts: [{ type: 'text', text: index % 2 ? ANSWER : `Question ${index}` }] },
          ...(index % 2 && { modelId: 'mine::gpt-4o' }),
        })
        parentId = message.id
      }
      return { id, lastMessageId: parentId }
    },
  }
}

/** Shows an address in a tab of its own, or in the one that has it. */
export const openRoute = (page: Page, path: string): Promise<void> =>
  page.evaluate((target) => {
    const detail = { path: target }
    window.dispatchEvent(new CustomEvent('zentri:open-main-route', { detail, cancelable: true }))
  }, path)
