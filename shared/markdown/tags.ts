import { htmlFlow } from 'micromark-core-commonmark'
import type { Code, Construct, Extension, State } from 'micromark-util-types'

/**
 * Tells HTML tags from text in angle brackets: "Press <Enter>", "run it with <your-name>" and "Map<String, Integer>"
 * contain no tag that a browser knows.
 */

const words = (text: string) => new Set(text.trim().split(/\s+/))

const HTML = words(`
  a abbr acronym address applet area article aside audio b base basefont bdi bdo bgsound big blink blockquote body br
  button canvas caption center cite code col colgroup data datalist dd del details dfn dialog dir div dl dt em embed
  fieldset figcaption figure font footer form frame frameset h1 h2 h3 h4 h5 h6 head header hgroup hr html i iframe img
  input ins kbd label legend li link main map mark marquee math menu meta meter nav nobr noembed noframes noscript
  object ol optgroup option output p param picture plaintext pre progress q rb rp rt rtc ruby s samp script search
  section select slot small source span strike strong style sub summary sup svg table tbody td template textarea tfoot
  th thead time title tr track tt u ul var video wbr xmp
`)
/** Elements of SVG and MathML; anywhere else these names are ordinary words. */
const IN_DRAWINGS = words(`
  animate animatemotion animatetransform circle clippath defs desc ellipse filter foreignobject g image line
  lineargradient marker mask metadata mpath path pattern polygon polyline radialgradient rect set stop switch symbol text
  textpath tspan use view maction annotation annotation-xml menclose merror mfenced mfrac mi mmultiscripts mn mo mover
  mpadded mphantom mprescripts mroot mrow ms mspace msqrt mstyle msub msubsup msup mtable mtd mtext mtr munder munderover
  semantics
`)
/** Elements whose names are placeholders when they have no attribute: "<title>, <date>". */
const PLACEHOLDERS = words(`
  address area button data dialog embed form frame image label link map menu meter object option output param progress
  search select slot source template time title track
`)

const [BLANK, LESS_THAN, EQUALS] = [32, 60, 61] as const
const isNamePart = (code: Code) => code !== null && code > 0 && /[\w:.-]/.test(String.fromCharCode(code))

/** Matches what looks like a tag but is ordinary text; consumes nothing. */
const word = (place: 'text' | 'flow'): Construct => ({
  partial: true,
  tokenize(effects, ok, nok) {
    const { previous, events } = this
    const isInDrawing = () =>
      place === 'flow' ||
      events.some(
        ([kind, token]) =>
          kind === 'enter' && token.type === 'htmlText' && /^<(svg|math)\b/i.test(this.sliceSerialize(token)),
      )
    let name = ''
    let isClosing = false
    let isAttribute = false
    const begin: State = (code) => {
      effects.enter('data')
      effects.consume(code)
      return afterBracket
    }
    const afterBracket: State = (code) => {
      isClosing = code === 47
      if (!isClosing) return inName(code)
      effects.consume(code)
      return inName
    }
    const inName: State = (code) => {
      if (isNamePart(code)) {
        effects.consume(code)
        name += String.fromCharCode(code!)
        return inName
      }
      return code === BLANK && name.length === 1 ? inAttribute(code) : end(isWord(code))(code)
    }
    /** "a<b and c>d" is a comparison: no such tag has an attribute without a value. */
    const inAttribute: State = (code) => {
      if (code !== BLANK && !isNamePart(code)) return end(isAttribute && code !== EQUALS)(code)
      isAttribute ||= code !== BLANK
      effects.consume(code)
      return inAttribute
    }
    const end = (isFound: boolean): State => {
      effects.exit('data')
      return isFound ? ok : nok
    }
    const isWord = (next: Code): boolean => {
      if (!/^[a-z]/i.test(name) || /^(?:https?|mailto):/i.test(name)) return false
      // "List<A>" and "<Button>" are not HTML, whose tags are in lower case today; "<B>" and "<BR>" may be older HTML.
      const isType = !isClosing && isNamePart(previous) && /^[A-Z]$/.test(name)
      if (isType || /^[A-Z]\w*[a-z]/.test(name)) return true
      const tag = name.toLowerCase()
      if (IN_DRAWINGS.has(tag) || tag.startsWith('fe')) return !isInDrawing()
      return !HTML.has(tag) || (place === 'text' && next === 62 && PLACEHOLDERS.has(tag))
    }
    return begin
  },
})

const wordInText: Construct = {
  name: 'wordInBrackets',
  tokenize(effects, ok, nok) {
    const bracket: State = (code) => {
      effects.enter('data')
      effects.consume(code)
      effects.exit('data')
      return ok
    }
    return effects.check(word('text'), bracket, nok)
  },
}

const knownHtmlFlow: Construct = {
  ...htmlFlow,
  name: 'knownHtmlFlow',
  tokenize(effects, ok, nok) {
    return effects.check(word('flow'), nok, htmlFlow.tokenize.call(this, effects, ok, nok))
  },
}

export const knownTagsOnly: Extension = {
  text: { [LESS_THAN]: wordInText },
  flow: { [LESS_THAN]: knownHtmlFlow },
  disable: { null: ['htmlFlow'] },
}
