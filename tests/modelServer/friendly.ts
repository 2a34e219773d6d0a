import type { Answer } from './answer.ts'
import type { ServedRequest } from './index.ts'

/**
 * The answers of a server that nobody scripted: it repeats what was said, and shows on request whatever an
 * application must be able to draw.
 */
export function friendly({ call }: ServedRequest): Answer {
  const { prompt = '', tools = [], isToolAnswer } = call ?? {}
  if (isToolAnswer) return { text: `The tool answered: ${prompt}`, pace: 10 }
  // A long text that happens to hold one of the words, such as a conversation to be named, asks for nothing.
  const isShort = prompt.split(/\s+/).length <= 12
  const shows = Object.keys(SHOWS).filter((word) => isShort && new RegExp(`\\b${word}\\b`, 'i').test(prompt))
  if (!shows.length) return { text: `You said: ${prompt}`, pace: 10 }
  const parts = shows.map((word) => SHOWS[word]!(prompt, tools))
  const text = parts.flatMap((part) => part.text ?? []).join('\n\n')
  return Object.assign({ pace: 10 }, ...parts, { text }) as Answer
}

export const HINT =
  'Say "markdown", "table", "formula", "code", "diagram", "long", "think", "tool", "slow", "silent", "fail" or ' +
  '"break", also together; anything else is repeated.'

const SHOWS: Record<string, (prompt: string, tools: string[]) => Answer> = {
  help: () => ({ text: HINT }),
  think: () => ({
    reasoning: 'Let me see. The question is short, so the answer may be short as well.',
    text: 'Done.',
  }),
  markdown: () => ({
    text: '# A heading\n\nSome **bold**, some *slanted* and some `fixed` text, and [a link](https://example.com).\n\n- one\n- two\n  1. two and a bit\n\n> Said by someone else.',
  }),
  table: () => ({
    text: '| City | People | Since |\n| --- | ---: | :---: |\n| Lyon | 522,250 | 43 BC |\n| Turin | 841,600 | 28 BC |',
  }),
  formula: () => ({
    text: 'Inline $e^{i\\pi} + 1 = 0$, and by itself:\n\n$$\\int_0^\\infty e^{-x^2}\\,dx = \\frac{\\sqrt{\\pi}}{2}$$',
  }),
  code: () => ({
    text: `\`\`\`ts\n${Array.from({ length: 120 }, (_, line) => `export const value${line} = compute(${line}) // line ${line + 1}`).join('\n')}\n\`\`\``,
  }),
  diagram: () => ({ text: '```mermaid\ngraph LR\n  Question --> Answer --> Question\n```' }),
  long: () => ({
    text: Array.from(
      { length: 40 },
      (_, at) => `Paragraph ${at + 1}. ${'The quick brown fox jumps over the lazy dog. '.repeat(6)}`,
    ).join('\n\n'),
    pace: 2,
  }),
  tool: (prompt, [tool]) =>
    tool
      ? { text: `I shall use ${tool}.`, toolCalls: [{ name: tool, input: { query: prompt } }] }
      : { text: 'I was given no tools.' },
  slow: () => ({ text: 'This takes a while, word by word.', delay: 2000, pace: 500 }),
  silent: () => ({ silent: true }),
  fail: () => ({ refuse: { status: 500 } }),
  break: () => ({
    text: 'This answer ends too early, as you will see.',
    breakOff: { after: 4, by: 'error' },
  }),
}
