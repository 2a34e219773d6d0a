import { expect, it, onTestFinished, vi } from 'vitest'

import { timing } from '../timing'
import { GrowingReply } from './GrowingReply'
import { splitMessage } from './splitMessage'

const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }

it('cuts where a reader would pause, and no character in half', () => {
  expect(splitMessage('one two\n\nthree four', 12)).toEqual(['one two', 'three four'])
  expect(splitMessage('one two three', 8)).toEqual(['one two', 'three'])
  expect(splitMessage('12345', 5)).toEqual(['12345'])
  expect(splitMessage('123456', 5)).toEqual(['12345', '6'])
  expect(splitMessage('abc😀def', 4)).toEqual(['abc', '😀de', 'f'])
  expect(splitMessage('', 5)).toEqual([''])
})

it('goes on with a block of code that is cut, and loses no line of it', () => {
  const lines = Array.from({ length: 60 }, (_, index) => `  call(${index})`)
  const text = `Look at this:\n\n\`\`\`ts\n${lines.join('\n')}\n\`\`\`\n\nThat was it.`
  for (const length of [60, 100, 333]) {
    const pieces = splitMessage(text, length)
    for (const piece of pieces) {
      expect(piece.length).toBeLessThanOrEqual(length)
      expect(piece.match(/^```/gm)?.length ?? 0).toSatisfy((count: number) => count % 2 === 0)
    }
    expect(pieces.join('\n').match(/ {2}call\(\d+\)/g)).toEqual(lines)
  }
})

it('comes to an end with a block of code that begins with an empty line', () => {
  expect(splitMessage('```js\n\none()\ntwo()\nthree()\n```', 24)).toEqual([
    '```js\n\none()\ntwo()\n```',
    '```js\nthree()\n```',
  ])
})

it('cuts each piece so that it can be read by itself', () => {
  const code = '1. Run:\n    ```sh\n    one\n    two\n    three\n    four\n    ```\n    Done.'
  expect(splitMessage(code, 45)).toEqual([
    '1. Run:\n    ```sh\n    one\n    two\n    ```',
    '```sh\nthree\nfour\n```\n    Done.',
  ])
  const table = '| a | b |\n|---|---|\n| 1 | 2 |\n| 3 | 4 |\n| 5 | 6 |'
  expect(splitMessage(table, 85)).toEqual([table])
  expect(splitMessage(`${table}\n`.repeat(2) + '| 7 | 8 |', 85)).toEqual([
    `${table}\n| a | b |\n|---|---|\n| 1 | 2 |`,
    '| a | b |\n|---|---|\n| 3 | 4 |\n| 5 | 6 |\n| 7 | 8 |',
  ])
  expect(splitMessage('See [it][1] here.\n\nAnd more of it.\n\n[1]: https://a.example "A"', 50)).toEqual([
    'See [it][1] here.\n\n[1]: https://a.example "A"',
    'And more of it.',
  ])
  const list = ['Read:\n[1]: https://a.example', '[2]: https://b.example']
  expect(splitMessage(list.join('\n'), 30)).toEqual(list)
})

function growingMessage() {
  const usual = { ...timing }
  timing.gatherMs = 1
  onTestFinished(() => void Object.assign(timing, usual))
  const shown: string[] = []
  const edits: string[] = []
  const message = {
    maxLength: 20,
    everyMs: 1,
    create: vi.fn(async (text: string) => shown.push(text)),
    edit: vi.fn(async (id: string | number, text: string) => {
      edits.push(text)
      shown[Number(id) - 1] = text
    }),
    send: vi.fn(async (text: string) => void shown.push(...splitMessage(text, 20))),
    // Formatted, it is longer.
    format: (text: string) => text.replaceAll('&', '&amp;'),
    log,
  }
  return { shown, edits, message, reply: new GrowingReply(message) }
}

it('lets one message grow, and sends what does not fit into it', async () => {
  const { shown, message, reply } = growingMessage()
  reply.update(() => 'One')
  await vi.waitFor(() => expect(shown).toEqual(['One']))
  reply.update(() => 'One and more than there is room for')
  await vi.waitFor(() => expect(shown).toEqual(['One and more than...']))
  await reply.finish('1 & 2 & 3 & 4 & 5 & 6 & 7')
  reply.update(() => 'Too late')
  expect(shown.join(' ').replaceAll('&amp;', '&')).toBe('1 & 2 & 3 & 4 & 5 & 6 & 7')
  expect(message.create).toHaveBeenCalledTimes(1)
})

it('sends the whole answer when the platform takes no growing one', async () => {
  const { shown, message, reply } = growingMessage()
  message.create.mockRejectedValue(new Error('No'))
  reply.update(() => 'One')
  await vi.waitFor(() => expect(log.warn).toHaveBeenCalled())
  await reply.finish('One and two')
  expect(shown).toEqual(['One and two'])
})

it('says after all that was said why an answer has failed', async () => {
  const { shown, message, reply } = growingMessage()
  message.maxLength = 40
  reply.update(() => 'One and more than there is room for in one')
  await vi.waitFor(() => expect(shown).toHaveLength(1))
  await reply.fail('No')
  expect(shown.join(' ')).toMatch(/^One and more than there is room for in one\s+---\s+\*\*Error\*\*: No$/)
})
