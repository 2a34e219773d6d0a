import { expect, it } from 'vitest'

import { type ComposerAttachment, toComposerAttachment } from './attachments'
import { type ComposerNode, serializeComposerDocument } from './document/composerDocument'
import { buildComposerQueuedPayload } from './queuedPayload'
import { chatComposerTokenId } from './tokenPolicy'

const attach = (name: string): ComposerAttachment =>
  toComposerAttachment({ name, path: `/tmp/${name}`, origin_name: name, ext: '.txt', size: 1, type: 'text' })
const [a, b] = [attach('a'), attach('b')]
const fileTokenId = chatComposerTokenId.file

const draftOf = (text: string, ...files: ComposerAttachment[]) =>
  serializeComposerDocument({
    type: 'doc',
    content: [
      { type: 'text', text },
      ...files.map((file): ComposerNode => ({
        type: 'composerToken',
        attrs: { id: fileTokenId(file), kind: 'file', label: file.name },
      })),
    ],
  })

it('sends a text, or files whose chips are still there', () => {
  const build = (text: string, attached: ComposerAttachment[], files = attached, requireText = false) =>
    buildComposerQueuedPayload(draftOf(text, ...attached), { files, fileTokenId, requireText })

  expect(build('\n hi \n', [])).toEqual({ text: ' hi ', userMessageParts: [{ type: 'text', text: ' hi ' }] })
  expect(build('\n', [a])).toMatchObject({ text: '', attachments: [a], userMessageParts: [{ type: 'text' }] })
  expect(build('\n', [a], [a], true)).toBeUndefined()
  expect(build(' ', [])).toBeUndefined()
  // The chip of b is only just being made.
  expect(build('hi', [a], [a, b])).toBeUndefined()
})

it('takes no file without a place, and gives none a name that tells its place', () => {
  expect(() => toComposerAttachment({ ...a, path: 'a.txt' })).toThrow()
  expect(toComposerAttachment({ ...a }).fileTokenSourceId).toBe(a.fileTokenSourceId)
  expect(toComposerAttachment({ ...a, fileTokenSourceId: '/tmp/a' }).fileTokenSourceId).not.toContain('/tmp')
})
