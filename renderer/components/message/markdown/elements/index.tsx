import type { Element } from 'hast'

import { mergeUiProps } from '@renderer/components/kit'

import { CodeBlock } from '../../code/CodeBlock'
import { textOf } from '../tree/walk'
import { Formula } from './Formula'
import { Link } from './Link'
import { Picture } from './Picture'
import { MarkdownSvgRenderer } from './SvgDrawing'
import type { ElementProps, MarkdownComponents } from './types'

export type { MarkdownComponents }

/** What becomes more than text when it is shown, and may not stand in a paragraph. */
const BLOCK = /^(?:img|table|div|pre|details|blockquote|ul|ol)$/

export function ChatParagraphRenderer({ node, ...rest }: ElementProps<'p'>) {
  const hasBlock = node?.children.some((child) => child.type === 'element' && BLOCK.test(child.tagName))
  const props = mergeUiProps(rest, 'chat.paragraph')
  return hasBlock ? <div {...props} /> : <p {...props} />
}

const classesOf = ({ properties: { className } }: Element): string[] =>
  Array.isArray(className) ? className.map(String) : []

const isElement = (node: unknown, tagName: string): node is Element => (node as Element).tagName === tagName

function Preformatted({ node, children, ...rest }: ElementProps<'pre'> & { 'data-code-block-id'?: string }) {
  const code = node?.children.find((child) => isElement(child, 'code'))
  if (!code) return <pre {...rest}>{children}</pre>
  const language = classesOf(code)
    .find((name) => name.startsWith('language-'))
    ?.slice('language-'.length)
  const text = textOf(code).replace(/\n$/, '')
  if (language === 'math') return <Formula tex={text} isDisplay />
  return <CodeBlock id={rest['data-code-block-id']} code={text} language={language} />
}

function InlineCode({ node, ...rest }: ElementProps<'code'>) {
  const classes = node ? classesOf(node) : []
  if (node && classes.includes('language-math'))
    return <Formula tex={textOf(node)} isDisplay={classes.includes('math-display')} />
  return <code {...rest} className="inline-code" />
}

/** A wide table scrolls by itself; the text around it stays where it is. */
const ScrollingTable = ({ node: _node, ...rest }: ElementProps<'table'>) => (
  <div className="table-scroll" tabIndex={0}>
    <table {...rest} />
  </div>
)

/** The mark of a task; a model's text can't be ticked off. */
const TaskMark = ({ node: _node, ...rest }: ElementProps<'input'>) => (
  <input {...rest} readOnly aria-label={rest.checked ? '✓' : '–'} />
)

export const CHAT_MARKDOWN_COMPONENTS: MarkdownComponents = {
  a: Link,
  p: ChatParagraphRenderer,
  svg: MarkdownSvgRenderer,
  img: Picture,
  pre: Preformatted,
  code: InlineCode,
  table: ScrollingTable,
  input: TaskMark,
}
