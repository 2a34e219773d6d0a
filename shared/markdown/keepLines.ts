import type { List, Paragraph } from 'mdast'

import { createParser } from './createParser.ts'
import { forEachNode } from './forEachNode.ts'
import { findRanges, replaceRanges } from './ranges.ts'
import { markdownSyntax } from './readMarkdown.ts'
import { findOwnNumbers } from './remarkAnswer.ts'
import { toPlainMarkdown } from './toPlainMarkdown.ts'

type Edit = readonly [start: number, end: number, words: string]

/** An answer for programs that read Markdown by the letter. */
export const writeAnswer = (text: string): string => keepLines(toPlainMarkdown(text), { isAnswer: true })

/**
 * People and models begin a new line where they want one, as in a signature, an address or a poem. By the letter of Markdown it
 * would be a blank: this is for texts that are handed on. `isFile`: which may hold anything, so that only paragraphs of short lines
 * without marks keep theirs. `isAnswer`: with all else that `remarkAnswer` knows.
 */
export function keepLines(text: string, { isAnswer = false, isFile = false } = {}): string {
  const edits: Edit[] = []
  forEachNode(createParser(markdownSyntax({ isAnswer }))(text), (node) => {
    const [start, end] = [node.position?.start.offset ?? 0, node.position?.end.offset]
    if (node.type === 'paragraph' && !(isFile && IS_WRAPPED.test(text.slice(start, end))))
      edits.push(...breakLines(node, text))
    if (isAnswer && node.type === 'list' && node.ordered) edits.push(...divideSteps(node, text))
    if (isAnswer && node.type === 'text')
      for (const [at] of findRanges(text.slice(start, end), WORD_IN_BRACKETS))
        edits.push([start + at, start + at, '\\'])
    // By the letter the text above it would be a heading.
    if (
      isAnswer &&
      node.type === 'thematicBreak' &&
      /\S.*\n$/.test(text.slice(Math.max(0, start - 99), start))
    )
      edits.push([start, start, '\n'])
  })
  const inOrder = edits.toSorted(([a], [b]) => a - b)
  return replaceRanges(
    text,
    inOrder.map(([start, end]) => [start, end]),
    (_, index) => inOrder[index]![2],
  )
}

/** "Hi <First name>" has a place to fill in, which others would take for a tag. */
const WORD_IN_BRACKETS = /(?<!\\)<(?=\/?[a-z])/gi
/** Editors wrap lines at some seventy letters. */
const IS_WRAPPED = /.{55}|[\]<`]/
/** Where a line ends among words, and neither "<br>", a displayed formula nor the title of an alert has ended it. */
const LINE_END = /(?<!\s)[ \t]*(?=\r?\n(?![ \t>]*\$\$))(?<!(?:<br ?\/?>|\$\$|\[![a-z]+\])[ \t]*)/gi
/** What stands around a text is looked at, too. */
const AROUND = 9

function breakLines(paragraph: Paragraph, text: string): Edit[] {
  const edits: Edit[] = []
  forEachNode(paragraph, ({ type, position }) => {
    const [start, end] = [position?.start.offset ?? 0, position?.end.offset ?? 0]
    if (type !== 'text' || !text.slice(start, end).includes('\n')) return
    const from = Math.max(0, start - AROUND)
    for (const [at, lineEnd] of findRanges(text.slice(from, end + AROUND), LINE_END))
      if (from + lineEnd >= start && from + lineEnd < end) edits.push([from + at, from + lineEnd, '  '])
  })
  return edits
}

/** A list with another sign begins with its own number. */
function divideSteps(list: List, text: string): Edit[] {
  let isOther = false
  return findOwnNumbers(list, text).flatMap((number, index): Edit[] => {
    if (number !== undefined) isOther = !isOther
    const start = list.children[index]!.position!.start.offset!
    const at = start + text.slice(start).search(/[.)]/)
    return isOther ? [[at, at + 1, text[at] === '.' ? ')' : '.']] : []
  })
}
