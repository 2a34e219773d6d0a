import type { Element } from 'hast'

import { mergeUiProps } from '@renderer/components/kit'

import { CitationSup } from '../../citations/CitationSup'
import { CodeBlock } from '../../code/CodeBlock'
import { withDirectionMarks } from '../../code/directionMarks'
import { textOf } from '../tree/walk'
import { FileMention } from './FileMention'
import { HtmlCode } from './HtmlCode'
import { Formula } from './Formula'
import { Link } from './Link'
import { Picture } from './Picture'
import { MarkdownSvgRenderer } from './SvgDrawing'
import { Table } from './Table'
import type { ElementProps, MarkdownComponents } from './types'

export type { MarkdownComponents }

/** What becomes more than text when it is shown, and may not stand in a paragraph. */
const BLOCK = /^(?:img|table|div|pre|details|blockquote|ul|ol)$/

export function ChatParagraphRenderer({ node, ...rest }: ElementProps<'p'>) {
  const [only, ...others] = node?.children ?? []
  // `$$x$$` on a line of its own is the same as on three.
  if (only && !others.length && isElement(only, 'code') && classesOf(only).includes('math-display'))
    return rest.children
  const hasBlock = node?.children.some((child) => child.type === 'element' && BLOCK.test(child.tagName))
  const props = mergeUiProps(rest, 'chat.paragraph')
  return hasBlock ? <div {...props} /> : <p {...props} />
}

const classesOf = ({ properties: { className } }: Element): string[] =>
  Array.isArray(className) ? className.map(String) : []

const isElement = (node: unknown, tagName: string): node is Element => (node as Element).tagName === tagName

/** As `MarkdownWriter` has counted. */
const firstNumberOf = ({ properties }: Element) => properties['data-first-number'] as number | undefined

interface CodeMarks {
  'data-code-block-id'?: string
  'data-open'?: string
}

function Preformatted({ node, children, ...rest }: ElementProps<'pre'> & CodeMarks) {
  const code = node?.children.find((child) => isElement(child, 'code'))
  if (!code) return <pre {...rest}>{children}</pre>
  const info = classesOf(code)
    .find((name) => name.startsWith('language-'))
    ?.slice('language-'.length)
  // Some models name the file, too: "js:src/cart.js".
  const [, language = info, fileName] = /^([\w+#-]+):(.+)$/.exec(info ?? '') ?? []
  const text = textOf(code).replace(/\n$/, '')
  if (language === 'math') return <Formula tex={text} isDisplay firstNumber={firstNumberOf(code)} />
  const block = {
    id: rest['data-code-block-id'],
    code: text,
    isOpen: rest['data-open'] !== undefined,
  }
  return /^x?html?$/i.test(language ?? '') ? (
    <HtmlCode {...block} />
  ) : (
    <CodeBlock {...block} language={language} fileName={fileName} />
  )
}

function InlineCode({ node, ...rest }: ElementProps<'code'>) {
  const classes = node ? classesOf(node) : []
  if (node && classes.includes('language-math'))
    return (
      <Formula
        tex={textOf(node)}
        isDisplay={classes.includes('math-display')}
        firstNumber={firstNumberOf(node)}
      />
    )
  const { children } = rest
  return (
    <code {...rest} className="inline-code">
      {typeof children === 'string' ? (
        <FileMention text={children}>{withDirectionMarks(children)}</FileMention>
      ) : (
        children
      )}
    </code>
  )
}

/** Makes room for long numbers, as "2024. A year" begins with one. */
function NumberedList({ node, ...rest }: ElementProps<'ol'>) {
  const count = node?.children.filter((child) => isElement(child, 'li')).length ?? 0
  const last = Number(rest.start ?? 1) + count - 1
  return (
    <ol
      {...rest}
      dir="auto"
      style={last > 99 ? { paddingInlineStart: `${0.6 + 0.62 * `${last}`.length}em` } : {}}
    />
  )
}

/** Its marks stand where its text begins, which for Arabic and Hebrew is the right. */
const BulletList = ({ node: _node, ...rest }: ElementProps<'ul'>) => <ul {...rest} dir="auto" />
const Quote = ({ node: _node, ...rest }: ElementProps<'blockquote'>) => <blockquote {...rest} dir="auto" />

/** The mark of a task; a model's text can't be ticked off. */
const TaskMark = ({ node: _node, ...rest }: ElementProps<'input'>) => (
  <input {...rest} readOnly aria-label={rest.checked ? '✓' : '–'} />
)

export const CHAT_MARKDOWN_COMPONENTS: MarkdownComponents = {
  a: Link,
  sup: CitationSup,
  p: ChatParagraphRenderer,
  svg: MarkdownSvgRenderer,
  img: Picture,
  pre: Preformatted,
  code: InlineCode,
  ol: NumberedList,
  ul: BulletList,
  blockquote: Quote,
  table: Table,
  input: TaskMark,
}
