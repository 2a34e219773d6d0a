import { describe, expect, it } from 'vitest'

import { isComposerDraftTokenKind } from '../tokenPolicy'
import { type ComposerNode, createComposerContent, serializeComposerDocument } from './composerDocument'
import { COMPOSER_TOKEN_NODE_NAME, type ComposerToken } from './composerToken'
import {
  type ComposerDraft,
  createComposerMessageSnapshot,
  excludeComposerDraftTokens,
  trimComposerDraftBoundaryBlankLines,
} from './draft'
import {
  createComposerTokenMarkerInlineContent,
  createKnowledgeBaseMarkerRule,
  createSkillMarkerRule,
  type MarkerRule,
} from './markers'

const chip = (label: string, fields: Partial<ComposerToken> = {}): ComposerNode => ({
  type: COMPOSER_TOKEN_NODE_NAME,
  attrs: { id: label, kind: 'reference', label, ...fields },
})
const text = (content: string): ComposerNode => ({ type: 'text', text: content })
const doc = (...paragraphs: ComposerNode[][]): ComposerNode => ({
  type: 'doc',
  content: paragraphs.map((content) => ({ type: 'paragraph', content })),
})
const line: ComposerNode = { type: 'hardBreak' }
const file = (label: string) => chip(label, { kind: 'file', payload: { path: '/tmp/a', name: 'a', size: 1 } })

describe('a document', () => {
  it.each<[string, ComposerNode, string, number[]]>([
    ['paragraphs', doc([text('a')], [], [text('b')]), 'a\n\nb', []],
    ['a line break', doc([text('a'), line, text('b')]), 'a\nb', []],
    [
      'a chip that says something',
      doc([text('ask'), chip('x', { promptText: 'Bob' }), text('!')]),
      'askBob!',
      [3],
    ],
    ['a chip that says nothing', doc([text('see'), file('x'), file('y')]), 'see', [3, 3]],
    ['a quotation', doc([chip('q', { kind: 'quote', promptText: '> a\n\n' }), text('b')]), '> a\n\nb', [0]],
  ])('is written and read again: %s', (_name, document, expected, offsets) => {
    const draft = serializeComposerDocument(document)
    expect(draft.text).toBe(expected)
    expect(draft.tokens.map(({ textOffset }) => textOffset)).toEqual(offsets)
    const again = createComposerContent(draft.text, draft.tokens, isComposerDraftTokenKind)
    expect(serializeComposerDocument(again)).toEqual(draft)
  })

  it('keeps the text where a chip no longer fits, and takes the empty line behind a quotation in', () => {
    const { tokens } = serializeComposerDocument(
      doc([chip('q', { kind: 'quote', promptText: '> a' }), chip('x', { promptText: 'Bob' })]),
    )
    const restored = createComposerContent('> a\n\n\nBoc', tokens, isComposerDraftTokenKind)
    const [paragraph] = restored.content!
    expect(paragraph!.content!.map(({ type }) => type)).toEqual([
      COMPOSER_TOKEN_NODE_NAME,
      'hardBreak',
      'text',
    ])
    expect(serializeComposerDocument(restored).text).toBe('> a\n\n\nBoc')
  })

  it('reads whatever an editor holds', () => {
    const attrs = { kind: 'from-the-past', label: 'x', icon: '', payload: '{"a":1}' }
    const { tokens } = serializeComposerDocument(doc([{ type: COMPOSER_TOKEN_NODE_NAME, attrs }]))
    expect(tokens).toEqual([
      { id: 'x', kind: 'reference', label: 'x', payload: { a: 1 }, index: 0, textOffset: 0 },
    ])
  })
})

describe('a draft', () => {
  const draftOf = (...content: ComposerNode[]) => serializeComposerDocument(doc(content))

  it('loses a token with what it says, and one blank behind it', () => {
    const draft = draftOf(text('a '), chip('x', { promptText: 'Bob' }), text('  b '), file('y'))
    const without = excludeComposerDraftTokens(draft, ({ id }) => id === 'x')
    expect(without).toMatchObject({ text: 'a  b ', tokens: [{ id: 'y', index: 0, textOffset: 5 }] })
    expect(excludeComposerDraftTokens(draft, () => false)).toBe(draft)
  })

  it.each<[string, ComposerDraft, string, number[]]>([
    ['blank lines around a word', draftOf(text('\n\n  \nword\n\n')), 'word', []],
    ['nothing but blanks', draftOf(text(' \n')), '', []],
    ['a file on a blank line', draftOf(text('\n'), file('x'), text('\n\n  word\n\n')), '\n\n  word', [0]],
  ])('is trimmed: %s', (_name, draft, expected, offsets) => {
    const trimmed = trimComposerDraftBoundaryBlankLines(draft)
    expect(trimmed.text).toBe(expected)
    expect(trimmed.tokens.map(({ textOffset }) => textOffset)).toEqual(offsets)
  })

  it('leaves its chips with the message, without where files lie', () => {
    const variable = chip('v', { kind: 'promptVariable', promptText: 'v' })
    expect(createComposerMessageSnapshot(draftOf(variable))).toBeUndefined()
    const { tokens } = createComposerMessageSnapshot(draftOf(variable, file('x')))!
    expect(tokens).toEqual([
      { id: 'x', kind: 'file', label: 'x', index: 1, textOffset: 1, payload: { name: 'a', size: 1 } },
    ])
  })
})

describe('markers in a text', () => {
  const token = (label: string): ComposerToken => ({
    id: label,
    kind: 'skill',
    label,
    promptText: `[${label}]`,
  })
  const read = (given: string, ...rules: MarkerRule[]) => {
    const { content, hasToken } = createComposerTokenMarkerInlineContent(given, rules)
    return [serializeComposerDocument(doc(content)).text, hasToken]
  }

  it('become tokens where somebody knows the name', () => {
    const skill = createSkillMarkerRule((name) => (name === 'draw' || name === 'write' ? token(name) : null))
    const base = createKnowledgeBaseMarkerRule((name) => token(name))
    expect(read('/draw/ /write/ /usr/bin/\n# My base #', skill, base)).toEqual([
      '[draw] [write] /usr/bin/\n[My base]',
      true,
    ])
    expect(read('a/draw/ it', skill)).toEqual(['a/draw/ it', false])
  })

  it('of which two begin together give way to the shorter', () => {
    const rule = (id: string, pattern: RegExp): MarkerRule => ({
      id,
      pattern,
      resolve: ({ index, 0: match }) => ({ from: index, to: index + match.length, token: token(id) }),
    })
    expect(read('abc abc', rule('long', /abc/g), rule('short', /ab/g))).toEqual(['[short]c [short]c', true])
  })
})
