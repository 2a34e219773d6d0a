import { forEachNode } from '@shared/markdown/forEachNode'
import { nestFences } from '@shared/markdown/nestFences'
import { knownTagsOnly } from '@shared/markdown/tags'
import type { Code } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'

/**
 * Names a code block by what it holds and by its place among the message's code blocks. What is shown went through
 * transforms that move positions, so positions in the text would name other blocks in the stored one.
 */
export const getCodeBlockId = (index: number, code: string): string => `${index}-${hash(code)}`

function hash(text: string): string {
  let value = 0
  for (let index = 0; index < text.length; index += 1) value = (value * 31 + text.charCodeAt(index)) | 0
  return (value >>> 0).toString(36)
}

/** Writes new code into a stored text; everything around it stays as it is. Throws when the block isn't there. */
export function updateCodeBlock(stored: string, id: string, code: string): string {
  const markdown = nestFences(stored)
  const blocks: Code[] = []
  // Places in the text as it is stored, so it isn't read as everywhere else.
  forEachNode(fromMarkdown(markdown, { extensions: [knownTagsOnly] }), (node) => {
    if (node.type === 'code') blocks.push(node)
  })
  const [, index, content] = /^(\d+)-(\w+)$/.exec(id) ?? []
  const same = blocks.filter((block) => hash(block.value) === content)
  const block = same.length === 1 ? same[0] : same.find((candidate) => candidate === blocks[Number(index)])
  if (!block) throw new Error('The code block is no longer in the message')
  return spliceCode(markdown, block, code)
}

function spliceCode(markdown: string, { position }: Code, code: string): string {
  const [start, end] = [position!.start.offset!, position!.end.offset!]
  const opening = /^(`{3,}|~{3,})(.*)/.exec(markdown.slice(start, end))
  const [, fence, info] = opening ?? ['', '```', '']
  // Longer than any fence in the code, which would end it.
  const inner = Array.from(
    code.matchAll(new RegExp(`^\\s*(${fence![0]}{3,})`, 'gm')),
    ([, run]) => run!.length,
  )
  const newFence = fence![0]!.repeat(Math.max(fence!.length, ...inner.map((length) => length + 1)))

  // Each line begins as the block does in its quote or list; the mark of a list item stands once only.
  const lineStart = markdown.lastIndexOf('\n', start - 1) + 1
  const indent = markdown.slice(lineStart, start).replace(/[^>\s]/g, ' ')
  const lineEnd = /\r?\n/.exec(markdown.slice(start))?.[0] ?? '\n'
  const lines = [newFence + info!.trimEnd(), ...(code === '' ? [] : code.split(/\r?\n/)), newFence]
  return markdown.slice(0, start) + lines.join(lineEnd + indent) + markdown.slice(end)
}
