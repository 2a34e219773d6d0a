import { type MessagePart, withZentriMeta } from '@shared/data/message'
import { expect, it } from 'vitest'

import { createEditableMessageDraft, replaceComposerEditableMessageParts } from './editMessage'

const text = (content: string, tokens: object[] = []): MessagePart =>
  withZentriMeta({ type: 'text', text: content }, { composer: { version: 1, tokens } as never })
const file = (name: string, fileTokenSourceId?: string): MessagePart =>
  withZentriMeta(
    { type: 'file', mediaType: 'text/plain', url: `file:///store/${name}`, filename: name },
    fileTokenSourceId ? { fileTokenSourceId } : {},
  )
const token = (id: string, textOffset: number) => ({
  id,
  kind: 'file',
  label: id,
  index: textOffset,
  textOffset,
})

it('has the files of a message again, each with the token that stood for it', () => {
  const parts = [
    text('a b', [token('file:one', 1), token('file:lost', 3)]),
    file('1.txt', 'one'),
    file('2.txt'),
  ]
  const { draft, fileParts } = createEditableMessageDraft(parts)
  // The second has no name in common with its token, but nothing else is left.
  expect(draft.tokens).toMatchObject([
    { id: 'file:one', textOffset: 1, payload: { path: '/store/1.txt' } },
    { textOffset: 3, payload: { path: '/store/2.txt' } },
  ])
  expect([...fileParts.values()]).toEqual([parts[1], parts[2]])
  expect(draft.tokens.map(({ id }) => id.slice(5))).toEqual([...fileParts.keys()])
})

it('gives files without a token one at the end, and joins several texts', () => {
  const { draft } = createEditableMessageDraft([
    text('a', [token('file:x', 0)]),
    text('b'),
    file('1'),
    file('2'),
  ])
  expect(draft).toMatchObject({
    text: 'a\n\nb',
    tokens: [
      { label: '1', textOffset: 4 },
      { label: '2', textOffset: 4 },
    ],
  })
})

it('forgets the knowledge bases and translations of the old text, and keeps the rest', () => {
  const scope = { type: 'data-knowledge-scope', data: { baseIds: ['old'] } } as MessagePart
  const tool = { type: 'dynamic-tool', toolName: 'x' } as MessagePart
  const translation = { type: 'data-translation', data: { content: 'x' } } as MessagePart
  const edited = [text('new')]
  expect(
    replaceComposerEditableMessageParts([text('old'), tool, translation, scope, file('1')], edited),
  ).toEqual([...edited, tool])
})
