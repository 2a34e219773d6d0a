import type { Link, Nodes, PhrasingContent, Root, Text } from 'mdast'
import type { Code, Construct } from 'micromark-util-types'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax.ts'
import { forEachNode } from './forEachNode.ts'

const ASTERISK = 42
const CJK =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/u
const PUNCTUATION = /[\u3001-\u3003\u3008-\u3011\uff01\uff08\uff09\uff0c\uff1a\uff1b\uff1f\u201c\u201d]/

const isCjk = (code: Code) => code !== null && code > 0 && CJK.test(String.fromCharCode(code))
const isBlank = (code: Code) => code === null || code < 0 || code === 32

/**
 * The standard decides by blanks whether asterisks begin or end bold text. Chinese, Japanese and Korean have none, so
 * that "**重要（注意）**的" would show its asterisks.
 */
function emphasis(): Construct {
  let standard: Construct | undefined
  const construct: Construct = {
    name: 'attention',
    resolveAll: (events, context) => standard!.resolveAll!(events, context),
    tokenize(effects, ok, nok) {
      const constructs = [this.parser.constructs.text![ASTERISK] ?? []].flat()
      standard = constructs.find(
        ({ name, tokenize }) => name === 'attention' && tokenize !== construct.tokenize,
      )!
      const before = this.previous
      const end = (after: Code) => {
        const [, run] = this.events.at(-1)!
        if (isCjk(before) || isCjk(after)) {
          run._open ||= !isBlank(after)
          run._close ||= !isBlank(before)
        }
        return ok(after)
      }
      return standard.tokenize.call(this, effects, end, nok)
    },
  }
  return construct
}

/** Bold text and bare addresses in languages that put no blanks between words. */
export function remarkCjk(this: Processor) {
  addSyntax(this, { text: { [ASTERISK]: emphasis() } })
  return (tree: Root) =>
    forEachNode(tree, (node) => {
      if (!('children' in node) || !node.children.some(isOverlong)) return
      node.children = (node.children as PhrasingContent[]).flatMap((child) =>
        isOverlong(child) ? shorten(child) : [child],
      )
    })
}

type BareLink = Link & { children: [Text] }

/** An address that was written without brackets and took the words after it along. */
function isOverlong(node: Nodes): node is BareLink {
  if (node.type !== 'link') return false
  const [text] = node.children
  if (text?.type !== 'text' || text.value.search(PUNCTUATION) <= 0) return false
  return text.value === node.url || `http://${text.value}` === node.url
}

function shorten(link: BareLink): PhrasingContent[] {
  const [text] = link.children
  const end = text.value.search(PUNCTUATION)
  const rest = text.value.slice(end)
  return [
    {
      ...link,
      url: link.url.slice(0, -rest.length),
      children: [{ ...text, value: text.value.slice(0, end) }],
    },
    { type: 'text', value: rest },
  ]
}
