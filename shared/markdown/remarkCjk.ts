import type { Link, Nodes, PhrasingContent, Root, Text } from 'mdast'
import type { Code, Construct, ParseContext, State } from 'micromark-util-types'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax.ts'
import { forEachNode } from './forEachNode.ts'

const ASTERISK = 42
const UNDERSCORE = 95
const TILDE = 126
export const CJK_LETTER = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u
export const CJK =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/u
/** Punctuation with which a sentence of these languages continues or ends. */
export const CJK_PUNCTUATION =
  /[\u3001-\u3003\u3008-\u3011\uff01\uff08\uff09\uff0c\uff1a\uff1b\uff1f\u201c\u201d]/

/**
 * Half of an emoji's surrogate pair, or a character that ends an emoji. By the standard emojis are punctuation, but the
 * parser sees only these code units and takes them for letters: "**Tip:**🔥" would show its asterisks.
 */
export const EMOJI = /[\ud800-\udfff]|\ufe0f|\u20e3/

const isCjk = (code: Code) => is(CJK, code)
const isEmoji = (code: Code) => is(EMOJI, code)
const is = (letters: RegExp, code: Code) =>
  code !== null && code > 0 && letters.test(String.fromCharCode(code))
const isBlank = (code: Code) => code === null || code < 0 || code === 32

/**
 * Asterisks for multiplication, as in "12*8*10 mm", "2**3" and "a*b + c*d". The standard reads them as marks of italic
 * and bold text, which would leave "12810 mm". One that closes an earlier asterisk is such a mark: "the *n*th",
 * "*9*(2)".
 */
export const MULTIPLICATION =
  /(?<=\d)\*\*(?=\d)|(?<=[\p{Ll}\p{Lu}\p{N})])\*(?=[\p{Ll}\p{Lu}\p{N}(])(?<!(?<![\p{L}\p{N})*])\*[^*\n]+\*)/gu
const multiplies = (before: Code, stars: string, after: Code, isBegun: boolean) =>
  [before, after].every((code) => code !== null && code > 0) &&
  `${isBegun ? ` ${stars}` : ''}${String.fromCharCode(before!)}${stars}${String.fromCharCode(after!)}`.search(
    MULTIPLICATION,
  ) >= 0

/**
 * Underscores as gaps to fill in, as in "Date: __/__/____", "(___) true" and "x=___, y=___". The standard would read
 * them as marks of bold text, and leave "Date: //____".
 */
export const GAP = /(?<!_)_{2,}(?=[)\]}»”,.;:?!%°=/|<>+-])|(?<=\*)_{2,}(?=\*)/g
const isGap = (before: Code, length: number, after: Code) =>
  after !== null &&
  after > 0 &&
  `${before! > 0 ? String.fromCharCode(before!) : ' '}${'_'.repeat(length)}${String.fromCharCode(after)}`.search(
    GAP,
  ) === 1

/** The end of bold text without a space after it, as models write it: "**Name:**Ann". */
export const LABEL_END = /^[.,:;!?"”]\p{L}/u
const isLabelEnd = (...signs: Code[]) =>
  signs.every((code) => code !== null && code > 0) &&
  LABEL_END.test(String.fromCharCode(...(signs as number[])))

/**
 * Recognises marks of bold and struck text without spaces around them. The standard decides by spaces whether a mark
 * opens or closes, but Chinese, Japanese and Korean have none, so that "**重要（注意）**的" would show its asterisks.
 */
function marksWithoutBlanks(mark: number, name: 'attention' | 'strikethrough'): Construct {
  let standard: Construct | undefined
  const construct: Construct = {
    name,
    resolveAll: (events, context) => standard!.resolveAll!(events, context),
    tokenize(effects, ok, nok) {
      const constructs = [this.parser.constructs.text![mark] ?? []].flat()
      standard = constructs.find((other) => other.name === name && other.tokenize !== construct.tokenize)!
      const before = this.previous
      const end = (after: Code) => {
        const [, run] = this.events.at(-1)!
        if (mark === UNDERSCORE) {
          if (isGap(before, run.end.offset - run.start.offset, after)) run._open = false
          return ok(after)
        }
        if ([before, after].some((code) => isCjk(code) || isEmoji(code))) {
          run._open ||= !isBlank(after)
          run._close ||= !isBlank(before)
        }
        if (mark === ASTERISK && isLabelEnd(before, after)) run._close = true
        if (mark === ASTERISK) {
          const stars = this.sliceSerialize(run)
          const last = this.events.findLast(
            ([, token]) => token !== run && token.type === 'attentionSequence',
          )?.[1]
          const isBegun = last !== undefined && last._open === true && this.sliceSerialize(last) === stars
          if (multiplies(before, stars, after, isBegun)) run._open = run._close = false
        }
        return ok(after)
      }
      return standard.tokenize.call(this, effects, end, nok)
    },
  }
  return construct
}

/**
 * Punctuation at the end of a URL belongs to the sentence around it, and so does a closing bracket that has no opening
 * one in the URL.
 */
const TRAILING = /[!"'),.:;?\]*_~]/

const endOfAddress: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    const skip: State = (code) => {
      if (!is(TRAILING, code)) {
        effects.exit('data')
        return is(CJK_PUNCTUATION, code) ? ok(code) : nok(code)
      }
      effects.consume(code)
      return skip
    }
    return (code) => {
      if (is(CJK_PUNCTUATION, code)) return ok(code)
      effects.enter('data')
      return skip(code)
    }
  },
}

/**
 * Position up to which no such punctuation ends a URL, for each text that is being parsed. Otherwise "www./www./www."
 * and so on would be scanned to the end for each URL.
 */
const endless = new WeakMap<ParseContext, number>()

/**
 * A URL without brackets that is followed by such punctuation. The standard constructs only end it at a space, and the
 * text after it would lose its formatting; they handle all other URLs.
 */
const bareLink = (start: string, type: 'literalAutolinkHttp' | 'literalAutolinkWww'): Construct => ({
  name: 'bareLinkInSentence',
  previous: (code) => !is(/[a-z]/i, code),
  tokenize(effects, ok, nok) {
    const { events, parser } = this
    if (this.now().offset < (endless.get(parser) ?? 0)) return nok
    const begun = events.length
    let text = ''
    let open = 0
    let hasBrackets = false
    let isAmongSigns = false
    const end: State = (code) => {
      // Links can't contain links.
      const last = events.findLast(([, token], at) => at < begun && LINKS.has(token.type) && !token._balanced)
      if (last && last[1].type !== 'literalAutolink') return nok(code)
      effects.exit(type)
      effects.exit('literalAutolink')
      return ok(code)
    }
    const take: State = (code) => {
      open += code === 40 ? 1 : code === 41 ? -1 : 0
      hasBrackets ||= open > 0
      isAmongSigns &&= is(TRAILING, code)
      text += String.fromCharCode(code!)
      effects.consume(code)
      return inside
    }
    const takeSigns: State = (code) => {
      isAmongSigns = true
      return take(code)
    }
    const inside: State = (code) => {
      if (isBlank(code) || code === 60) {
        if (!hasBrackets) endless.set(parser, this.now().offset)
        return nok(code)
      }
      const isWithin =
        text.length < start.length
          ? start.startsWith((text + String.fromCharCode(code!)).toLowerCase())
          : undefined
      if (isWithin === false) return nok(code)
      if (isWithin || (code === 41 && open > 0)) return take(code)
      return (is(TRAILING, code) && !isAmongSigns) || is(CJK_PUNCTUATION, code)
        ? effects.check(endOfAddress, end, takeSigns)(code)
        : take(code)
    }
    return (code) => {
      effects.enter('literalAutolink')
      effects.enter(type)
      return inside(code)
    }
  },
})

const LINKS: ReadonlySet<string> = new Set(['labelLink', 'labelImage', 'literalAutolink'])

/** Bold and struck text, and URLs without brackets, in languages without spaces between words. */
export function remarkCjk(this: Processor) {
  const http = ['https://', 'http://'].map((start) => bareLink(start, 'literalAutolinkHttp'))
  const www = bareLink('www.', 'literalAutolinkWww')
  addSyntax(this, {
    text: {
      [ASTERISK]: marksWithoutBlanks(ASTERISK, 'attention'),
      [UNDERSCORE]: marksWithoutBlanks(UNDERSCORE, 'attention'),
      [TILDE]: marksWithoutBlanks(TILDE, 'strikethrough'),
      72: http,
      104: http,
      87: www,
      119: www,
    },
  })
  return (tree: Root) =>
    forEachNode(tree, (node) => {
      if (node.type === 'text') node.value = node.value.replaceAll(LINE_END, '')
      if (!('children' in node) || !node.children.some(isOverlong)) return
      node.children = (node.children as PhrasingContent[]).flatMap((child) =>
        isOverlong(child) ? shorten(child) : [child],
      )
    })
}

const BLANKLESS = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]`
/** A line end that browsers would show as a space. Korean needs one. */
const LINE_END = new RegExp(`(?<=${BLANKLESS}|${CJK_PUNCTUATION.source})\\n(?=${BLANKLESS})`, 'gu')

type BareLink = Link & { children: [Text] }

/** Whether a link contains the words after its URL, as those do that were only found in the finished tree. */
function isOverlong(node: Nodes): node is BareLink {
  if (node.type !== 'link') return false
  const [text] = node.children
  if (text?.type !== 'text' || text.value.search(CJK_PUNCTUATION) <= 0) return false
  return text.value === node.url || `http://${text.value}` === node.url
}

function shorten(link: BareLink): PhrasingContent[] {
  const [text] = link.children
  const end = text.value.search(CJK_PUNCTUATION)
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
