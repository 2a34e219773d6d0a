import type { MessagePart } from '@shared/data/message'
import { expect, it } from 'vitest'

import { canEditAssistantMessageParts } from './editableAnswer'

const text = (content: string, providerMetadata?: unknown) =>
  ({
    type: 'text',
    text: content,
    ...(providerMetadata !== undefined && { providerMetadata }),
  }) as MessagePart
const zentri = (meta: unknown) => text('a', { zentri: meta })
const file: MessagePart = { type: 'file', url: 'data:,', mediaType: 'text/plain' }
const thought: MessagePart = { type: 'reasoning', text: 'hm' }
const tool = {
  type: 'tool-read',
  toolCallId: '1',
  state: 'output-available',
  input: {},
  output: 1,
} as MessagePart
const translation = { type: 'data-translation', data: { content: 'b', targetLanguage: 'de' } } as MessagePart
const composer = { version: 1, tokens: [] }

it.each<[string, MessagePart[], boolean]>([
  ['a thought, texts and a file', [thought, text(' '), text('a'), file, translation], true],
  ['a tool at the end', [text('a'), tool], true],
  ['text on both sides of a tool', [text('a'), tool, text('b')], false],
  ['text behind a file', [text('a'), file, text('b')], false],
  ['nothing written', [text(' '), file], false],
  ['no text at all', [thought], false],
  ['empty notes', [zentri({ references: [] })], true],
  ['sources', [zentri({ references: [{ id: 1 }] })], false],
  ['chips in its only text', [zentri({ composer })], true],
  ['chips in one of two texts', [zentri({ composer }), text('b')], false],
  ['notes of the service', [text('a', { openai: { id: 1 } })], false],
  ['notes in a form that nobody knows', [text('a', null)], false],
])('an answer can be edited only when nothing is lost: %s', (_name, parts, expected) => {
  expect(canEditAssistantMessageParts(parts)).toBe(expected)
})
