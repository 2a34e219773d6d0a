import { toStandardMarkdown } from '../../content/writeMarkdown'
import type { GrowingMessage } from '../../replies/GrowingReply'
import type { FeishuApi } from './feishuApi'

const STREAMING_ELEMENT_ID = 'streaming_content'

const describeCard = (content: string, streaming_mode: boolean): string =>
  JSON.stringify({
    schema: '2.0',
    config: { streaming_mode, update_multi: true },
    body: {
      elements: [
        {
          tag: 'markdown',
          element_id: STREAMING_ELEMENT_ID,
          content: toStandardMarkdown(content),
        },
      ],
    },
  })

/** A card whose text grows. The platform wants its changes numbered. */
export function createCard(
  api: FeishuApi,
  send: (content: Record<string, unknown>) => Promise<void>,
): Pick<GrowingMessage, 'create' | 'edit' | 'complete'> {
  let sequence = 0
  const nextChange = () => ({ sequence: (sequence += 1), uuid: crypto.randomUUID() })
  return {
    create: async (text) => {
      const body = { type: 'card_json', data: describeCard(text, true) }
      const { card_id } = await api.call('/cardkit/v1/cards', { label: 'Create a card', body })
      await send({ type: 'card', data: { card_id } })
      return card_id
    },
    edit: async (card, content) => {
      const body = { content: toStandardMarkdown(content), ...nextChange() }
      const path = `/cardkit/v1/cards/${card}/elements/${STREAMING_ELEMENT_ID}/content`
      await api.call(path, { label: 'Update a card', method: 'PUT', body })
    },
    // As a whole: the platform ends the streaming by itself after some minutes, and then takes no more pieces.
    complete: async (card, text) => {
      const body = { card: { type: 'card_json', data: describeCard(text, false) }, ...nextChange() }
      await api.call(`/cardkit/v1/cards/${card}`, { label: 'Complete a card', method: 'PUT', body })
    },
  }
}
