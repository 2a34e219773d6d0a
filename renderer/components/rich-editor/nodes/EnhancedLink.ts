import {
  combineTransactionSteps,
  getChangedRanges,
  getMarkRange,
  InputRule,
  type JSONContent,
} from '@tiptap/core'
import { Link } from '@tiptap/extension-link'
import type { Mark, MarkType, Node } from '@tiptap/pm/model'
import { Plugin, PluginKey } from '@tiptap/pm/state'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    enhancedLink: {
      setEnhancedLink: (attributes: { href: string }) => ReturnType
      unsetEnhancedLink: () => ReturnType
    }
  }
}

/** Around an address that stands in the text as itself; whoever writes the text decides how it is marked. */
export const ADDRESS = { start: '\uE010', end: '\uE011' } as const

export const EnhancedLink = Link.extend({
  name: 'enhancedLink',
  inclusive: false,
  addOptions() {
    return {
      ...this.parent!(),
      openOnClick: false,
      defaultProtocol: 'https',
      HTMLAttributes: { target: null, rel: null, class: null },
    }
  },
  // The framework leaves out addresses that no page may follow; copies of the text keep them.
  addAttributes() {
    const readAddress = (link: HTMLElement) => {
      const address = link.dataset.address ?? link.getAttribute('href')
      // Pages have "%D1%87…" in an address that says "ч…".
      const shown = link.textContent.toWellFormed()
      return encodeURI(shown) === address ? shown : address
    }
    return { ...this.parent?.(), href: { default: null, parseHTML: readAddress } }
  },
  parseHTML() {
    return [{ tag: 'a[data-address]' }, ...(this.parent?.() ?? [])]
  },
  renderHTML(props) {
    const [tag, attributes] = this.parent!(props) as [string, Record<string, string>]
    const { href } = props.mark.attrs
    return [tag, attributes.href === href ? attributes : { ...attributes, 'data-address': href }, 0]
  },
  addCommands() {
    return {
      setEnhancedLink:
        ({ href }) =>
        ({ commands }) =>
          commands.setMark(this.name, { href }),
      unsetEnhancedLink:
        () =>
        ({ commands }) =>
          commands.unsetMark(this.name, { extendEmptyMarkRange: true }),
    }
  },
  addInputRules() {
    return [createWrittenLinkRule(this.type)]
  },
  addProseMirrorPlugins() {
    return [...this.parent!(), createLinkAutoUpdatePlugin(this.type)]
  },

  // The framework marks texts alone, and a picture would lose its link.
  parseMarkdown: (token, { parseInline }) => {
    const link = { type: 'enhancedLink', attrs: { href: token.href, title: token.title || null } }
    return parseInline(token.tokens ?? []).map((node): JSONContent => ({
      ...node,
      marks: [...(node.marks ?? []), link],
    }))
  },
  renderMarkdown: ({ attrs, ...node }, { renderChildren }, context) => {
    const text = renderChildren(node)
    const href: string = attrs?.href ?? ''
    const shown = context.meta?.markText as string | undefined
    const isAddress = href === `mailto:${shown}` || (href === shown && /^https?:/.test(href))
    return isAddress && !attrs?.title && !attrs?.isNamed
      ? ADDRESS.start + text + ADDRESS.end
      : writeLink(text, attrs)
  },
})

/** "[text](address)", as it stands in the file. The last bracket isn't in the text yet. */
const createWrittenLinkRule = (type: MarkType): InputRule =>
  new InputRule({
    find: /(?<![!\\])\[([^[\]]+)\]\(([^\s()]*[.:/#][^\s()]*)\)$/,
    handler: ({ state: { tr }, range: { from, to }, match: [, text = '', href] }) => {
      const end = from + 1 + text.length
      tr.delete(end, to)
        .delete(from, from + 1)
        .addMark(from, end - 1, type.create({ href }))
        .removeStoredMark(type)
    },
  })

/** For pictures too, with a "!" before it. */
export function writeLink(text: string, { href, title }: Record<string, string | null> = {}): string {
  const place = /[\s()<>]/.test(href ?? '') ? `<${href}>` : (href ?? '')
  return `[${text}](${place}${title ? ` "${title.replaceAll(/["\\]/g, '\\$&')}"` : ''})`
}

const SCHEME = /^(?:https?:\/\/|mailto:|tel:)/

const guessScheme = (text: string): string => (text.includes('.') ? 'https://' : '')

/** A link that shows its own address still does when that text is edited. Others keep where they lead. */
function createLinkAutoUpdatePlugin(type: MarkType): Plugin {
  return new Plugin({
    key: new PluginKey('linkAutoUpdatePlugin'),
    appendTransaction: (transactions, before, { doc, tr }) => {
      if (!transactions.some(({ docChanged }) => docChanged)) return null
      const changes = getChangedRanges(combineTransactionSteps(before.doc, [...transactions]))
      for (const { oldRange, newRange } of changes) {
        const link = findLink(doc, type, newRange.from, newRange.to)
        if (!link || !link.text || /\s/.test(link.text)) continue
        const href: string = link.mark.attrs.href ?? ''
        const old = findLink(before.doc, type, oldRange.from, oldRange.to)
        const scheme = SCHEME.exec(href)?.[0] ?? ''
        const showedItself = old?.mark.eq(link.mark) && [old.text, scheme + old.text].includes(href)
        if (href && !showedItself) continue
        const next = SCHEME.test(link.text) ? link.text : (href ? scheme : guessScheme(link.text)) + link.text
        if (next === href) continue
        tr.addMark(link.from, link.to, type.create({ ...link.mark.attrs, href: next }))
      }
      return tr.docChanged ? tr : null
    },
  })
}

function findLink(doc: Node, type: MarkType, from: number, to: number) {
  for (const position of [from, to]) {
    const place = doc.resolve(Math.min(position, doc.content.size))
    const range = getMarkRange(place, type)
    if (!range) continue
    const mark = findMark(doc, range.from, type)
    if (mark) return { ...range, mark, text: doc.textBetween(range.from, range.to).trim() }
  }
  return undefined
}

const findMark = (doc: Node, position: number, type: MarkType): Mark | undefined =>
  type.isInSet(doc.nodeAt(position)?.marks ?? [])
