import type { Page } from 'playwright-core'

const OPENINGS = 7

/** Opens a topic or session from its list. Answers how long it took until its last message, or its composer, stood there. */
export function openConversation(page: Page, id: string, lastMessageId?: string | null): Promise<number> {
  return page.evaluate(
    async ([conversation, message]) => {
      const find = (selector: string) => document.querySelector<HTMLElement>(selector)
      const frame = () => new Promise(requestAnimationFrame)
      while (!find(`[data-topic="${conversation}"]`)) await frame()
      const start = performance.now()
      find(`[data-topic="${conversation}"]`)!.click()
      const isThere = () => {
        if (!message) return find('[data-ui~="chat.conversation-greeting"]') !== null
        const box = find(`[data-message-id="${message}"]`)?.getBoundingClientRect()
        return box !== undefined && box.height > 0 && box.bottom > 0 && box.bottom <= innerHeight
      }
      while (!isThere()) await frame()
      // The frame is drawn when the next one begins.
      await frame()
      return performance.now() - start
    },
    [id, lastMessageId] as const,
  )
}

/** The median of several openings, each from an empty conversation. */
export async function measureOpening(
  page: Page,
  emptyId: string,
  id: string,
  lastMessageId: string | null | undefined,
): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < OPENINGS; round++) {
    await openConversation(page, emptyId)
    times.push(await openConversation(page, id, lastMessageId))
  }
  return times.toSorted((a, b) => a - b)[Math.floor(OPENINGS / 2)]!
}
