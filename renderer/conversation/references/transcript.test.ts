import { expect, it } from 'vitest'

import { buildEntityReferencePromptText, type TranscriptEntry } from './transcript'

const build = (entries: TranscriptEntry[], room?: number) =>
  buildEntityReferencePromptText({ name: 'My "best" talk', entityType: 'topic', entries, room })
const said = (count: number, text: string) =>
  Array.from({ length: count }, (_, index) => ({
    role: index % 2 ? 'assistant' : 'user',
    text: `${index} ${text}`,
  }))

it('writes down who said what, and leaves out what nobody said', () => {
  const entries = [{ role: 'system', text: 'rules' }, ...said(2, 'hi'), { role: 'user', text: ' ' }]
  expect(build(entries)).toBe(
    `<referenced-conversation type="topic" name="My 'best' talk">\n` +
      '[user]\n0 hi\n\n[assistant]\n1 hi\n</referenced-conversation>',
  )
  expect(build([])).toContain('>\n[empty]\n<')
})

it.each([[200], [500], [8000]])('keeps the newest messages that fit into %i characters', (room) => {
  const text = build(said(100, 'x'.repeat(3000)), room)
  expect(text.length).toBeLessThanOrEqual(room)
  expect(text).toContain('[assistant]\n99 x')
  expect(text).toMatch(/\[showing the \d+ most recent of 100 messages]/)
})
