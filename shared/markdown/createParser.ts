import './quickEdits.ts'

import type { Root } from 'mdast'
import { type Extension, fromMarkdown, type Options } from 'mdast-util-from-markdown'
import type { Extension as MicromarkExtension } from 'micromark-util-types'
import { type PluggableList, unified } from 'unified'

interface ParserData {
  micromarkExtensions?: NonNullable<Options['extensions']>
  fromMarkdownExtensions?: (Extension | Extension[])[]
}

/**
 * Whether a text may contain links without brackets. The parser looks for them at the beginning of every word and again
 * in the whole tree: half of its work, and minutes in a long text of nothing but punctuation. Most texts have none. "&"
 * counts because characters may be written as entities.
 */
const MAY_HAVE_BARE_LINKS = /@|www|http|&/i
/** Syntax of email addresses, which are only found in the finished tree: they could begin with any letter. */
const MAILS = ['emailAutolink']
const BARE_LINKS = [...MAILS, 'wwwAutolink', 'protocolAutolink', 'bareLinkInSentence']

const without =
  (names: readonly string[]) =>
  ({ text = {}, ...others }: MicromarkExtension): MicromarkExtension => {
    const rest = Object.entries(text).map(([code, constructs]) => [
      code,
      [constructs ?? []].flat().filter(({ name = '' }) => !names.includes(name)),
    ])
    return { ...others, text: Object.fromEntries(rest) }
  }

/** Creates a Markdown parser. The plugins determine the syntax, such as tables or formulas. */
export function createParser(plugins: PluggableList): (source: string) => Root {
  const data = unified().use(plugins).freeze().data() as ParserData
  const { micromarkExtensions: extensions = [], fromMarkdownExtensions: mdastExtensions = [] } = data
  // These transforms only look for such links.
  const withoutTransforms = mdastExtensions.flat().map((extension) => ({ ...extension, transforms: [] }))
  const [withoutMails, withoutLinks] = [MAILS, BARE_LINKS].map((names) => extensions.map(without(names)))
  return (source) =>
    MAY_HAVE_BARE_LINKS.test(source)
      ? fromMarkdown(source, { extensions: withoutMails, mdastExtensions })
      : fromMarkdown(source, { extensions: withoutLinks, mdastExtensions: withoutTransforms })
}
