import type { MessageListItem } from '../types'

/** A question with all that belongs to it. */
export interface Turn {
  /** The question, to which one goes; its group has the same name. */
  anchorId: string
  answerIds: readonly string[]
}

export function findTurns(messages: readonly MessageListItem[]): Turn[] {
  const turns: { anchorId: string; answerIds: string[] }[] = []
  for (const { id, role, parentId, isContextBoundary } of messages) {
    if (isContextBoundary) continue
    if (role === 'user') turns.push({ anchorId: id, answerIds: [] })
    else (turns.findLast(({ anchorId }) => anchorId === parentId) ?? turns.at(-1))?.answerIds.push(id)
  }
  return turns
}

const AT_END = 2

/** The message that is being read: the one nearest to a line below the upper edge, at the end of the list the last one. */
export function findReadMessageId(scroller: HTMLElement): string | undefined {
  const { top, bottom, height } = scroller.getBoundingClientRect()
  const { scrollTop, scrollHeight, clientHeight } = scroller
  const isAtEnd = scrollTop >= scrollHeight - clientHeight - AT_END
  const line = isAtEnd ? bottom - 1 : top + Math.min(120, height / 4)
  let best: { id: string; distance: number } | undefined
  for (const message of scroller.querySelectorAll<HTMLElement>('[data-message-id]')) {
    const box = message.getBoundingClientRect()
    if (box.bottom <= top || box.top >= bottom) continue
    const distance = Math.max(box.top - line, line - box.bottom, 0)
    if (!best || distance < best.distance) best = { id: message.dataset['messageId']!, distance }
  }
  return best?.id
}

/** Which turn is in sight; −1 when none is. A high message counts as soon as a tenth of the view shows it. */
export function findVisibleTurn(turns: readonly Turn[], scroller: HTMLElement): number {
  const view = scroller.getBoundingClientRect()
  const seen = new Set<string>()
  for (const message of scroller.querySelectorAll<HTMLElement>('[data-message-id]')) {
    const { top, bottom, height } = message.getBoundingClientRect()
    const overlap = Math.min(bottom, view.bottom) - Math.max(top, view.top)
    if (overlap > 0 && overlap >= Math.min(height, view.height / 10)) seen.add(message.dataset['messageId']!)
  }
  const question = turns.findIndex(({ anchorId }) => seen.has(anchorId))
  return question >= 0 ? question : turns.findIndex(({ answerIds }) => answerIds.some((id) => seen.has(id)))
}
