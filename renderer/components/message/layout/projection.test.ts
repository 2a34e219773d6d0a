import type { MessagePart, PartEntry } from '@shared/data/message'
import { describe, expect, it } from 'vitest'

import { groupPartEntries } from '../parts/entries'
import { groupNestedHistoryEntries } from './groupNestedHistoryEntries'
import { getProcessingPlaceholderStatus } from './placeholderStatus'
import { findOpenTextTailIndex, projectCompletedMessageParts, projectLiveMessageParts } from './projection'

/** "think toolA text:Hello": every word is a part. */
const KINDS: Record<string, (rest: string) => object> = {
  text: (text) => ({ type: 'text', text: text.replaceAll('_', ' ') }),
  writing: (text) => ({ type: 'text', text, state: 'streaming' }),
  think: (text) => ({ type: 'reasoning', text: text || 'Let me see.' }),
  mute: () => ({ type: 'reasoning', text: '' }),
  thinking: () => ({ type: 'reasoning', text: '', state: 'streaming' }),
  tool: (name) => ({ type: `tool-${name || 'search'}`, toolCallId: 'c', state: 'output-available' }),
  asks: () => ({ type: 'tool-search', toolCallId: 'c', state: 'approval-requested' }),
  question: () => ({ type: 'dynamic-tool', toolName: 'AskUserQuestion', state: 'output-available' }),
  report: () => ({ type: 'tool-report_artifacts', state: 'output-available' }),
  qr: () => ({ type: 'tool-config', state: 'output-available', input: { action: 'reconnect_channel' } }),
  drawn: () => ({
    type: 'tool-generate_image',
    state: 'output-available',
    output: [{ id: 'f', name: 'Fox' }],
  }),
  link: () => ({ type: 'tool-mcp__assistant__navigate', state: 'output-available' }),
  undrawn: () => ({ type: 'tool-generate_image', state: 'output-available', output: { error: 'no' } }),
  image: () => ({ type: 'file', mediaType: 'image/png', url: 'data:image/png;base64,AA==' }),
  film: (filePath) => ({ type: 'data-video', data: { filePath } }),
  error: () => ({ type: 'data-error', data: { message: 'no' } }),
  code: () => ({ type: 'data-code', data: { content: '1' } }),
  compaction: (phase) => ({ type: 'data-compaction-anchor', data: { status: 'done', phase } }),
  missing: () => ({ type: 'data-missing-tools', data: { serverName: 'Files' } }),
  step: () => ({ type: 'step-start' }),
}

const entries = (words: string): PartEntry[] =>
  words
    .split(' ')
    .filter(Boolean)
    .map((word, index) => {
      const [kind, rest = ''] = word.split(':') as [string, string?]
      return { index, part: KINDS[kind]!(rest) as MessagePart }
    })

/** The places of the parts, as the tables below write them: "[0 1] 2". */
const places = (list: readonly PartEntry[]) => list.map(({ index }) => index).join(' ')

const live = (words: string) =>
  projectLiveMessageParts(entries(words))
    .map((item) => (item.kind === 'process' ? `[${places(item.entries)}]` : item.key))
    .join(' ')

const completed = (words: string) => {
  const { historyEntries, resultEntries, reportEntries } = projectCompletedMessageParts(entries(words))
  return [historyEntries, resultEntries, reportEntries].map(places).join(' | ')
}

describe('a running answer', () => {
  it.each([
    ['think tool text:Hm tool text:Hello', '[0 1 2 3] 4'],
    ['think', '[0]'],
    ['text:Hi text:there', '0 1'],
    ['text:... tool', '[1]'],
    ['tool text:…', '[0]'],
    ['mute text: step writing:He', '3'],
    ['tool asks tool text:Hi', '[0] 1 [2] 3'],
    ['tool question text:Hi', '[0] 1 2'],
    ['tool drawn text:Hi', '[0] 1 2'],
    ['missing think tool', '0 [1 2]'],
    ['', ''],
  ])('%s', (words, expected) => expect(live(words)).toBe(expected))

  it.each([
    ['tool writing:He', 1],
    ['writing:He step', 0],
    ['text:Hello', undefined],
    ['text:Hello code', 1],
    ['writing:He tool', undefined],
    ['', undefined],
  ])('grows at its end: %s', (words, index) => expect(findOpenTextTailIndex(entries(words))).toBe(index))

  it.each([
    ['', 'preparing'],
    ['step', 'preparing'],
    ['thinking', 'thinking'],
    ['tool mute', 'usingTools'],
    ['think tool', 'usingTools'],
    ['tool text:Hi', 'generating'],
    ['tool image', 'generating'],
  ])('does now: %s', (words, status) => expect(getProcessingPlaceholderStatus(entries(words))).toBe(status))
})

describe('a finished answer: history | result | reports', () => {
  it.each([
    ['think tool text:Hello image', '0 1 | 2 3 | '],
    ['tool question text:So text:Hello', '0 1 | 2 3 | '],
    ['tool text:Hm tool text:Hello text:there', '0 1 2 | 3 4 | '],
    ['tool text:...', '0 | 1 | '],
    ['text:... tool text:Hi', '1 | 2 | '],
    ['tool text:Half error', '0 | 1 2 | '],
    ['text:Half error text:Whole', ' | 0 1 2 | '],
    ['tool image error', '0 | 1 2 | '],
    ['text:Hm tool error', '1 | 0 2 | '],
    ['think', '0 |  | '],
    ['qr think text:Hi', '1 | 0 2 | '],
    ['tool text:So drawn text:Hi', '0 | 1 2 3 | '],
    ['tool link text:Here', '0 | 1 2 | '],
    ['undrawn text:Sorry', '0 | 1 | '],
    ['text:Done report', ' | 0 | 1'],
    ['text:Before compaction:agent-session', ' | 0 1 | '],
    ['tool compaction:in-loop text:Hi', '0 | 1 2 | '],
    ['compaction:in-loop think', '0 1 |  | '],
    ['missing think tool text:Hi', '1 2 | 0 3 | '],
    ['text:Hi step tool', '2 | 0 1 | '],
    // What a tool has saved, with a word about it.
    ['text:-_eggs tool text:-_eggs_and_milk tool text:Saved', '0 1 3 | 2 4 | '],
    [`text:${'long_'.repeat(70)} tool text:Saved`, '1 | 0 2 | '],
    [`text:-_eggs tool text:There_are_eggs`, '0 1 | 2 | '],
  ])('%s', (words, expected) => expect(completed(words)).toBe(expected))

  it('needs no text when a token stands in it', () => {
    const token = { id: 'f', kind: 'file', label: 'a.txt', index: 0, textOffset: 0 }
    const isAnswer = (tokens: object[]) => {
      const composer = { version: 1, tokens }
      const part = { type: 'text', text: ' ', providerMetadata: { zentri: { composer } } } as MessagePart
      return projectCompletedMessageParts([{ part, index: 0 }]).resultEntries.length === 1
    }
    expect(isAnswer([token])).toBe(true)
    expect(isAnswer([{ ...token, promptText: 'gone' }])).toBe(false)
  })
})

describe('blocks', () => {
  const grouped = (words: string) =>
    groupPartEntries(entries(words))
      .map((entry) => ('part' in entry ? entry.index : `[${places(entry)}]`))
      .join(' ')

  it.each([
    ['text:a tool tool text:b tool', '0 [1 2] 3 [4]'],
    ['tool question tool', '[0] 1 [2]'],
    ['film:a film:a film:b', '[0 1] [2]'],
    ['image image film:a image', '[0 1] [2] [3]'],
  ])('%s', (words, expected) => expect(grouped(words)).toBe(expected))

  it('tells steps from what was said between them', () => {
    const items = groupNestedHistoryEntries(entries('think tool step text:a question tool'))
    expect(items.map((item) => `${item.kind} ${item.key}`)).toEqual([
      'process 0',
      'content 3',
      'content 4',
      'process 5',
    ])
  })
})
