import type { Code, Construct, State, Token } from 'micromark-util-types'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax.ts'
import { isDisplayedFormula, isFormula, isFormulaStart } from './dollars.ts'

const DOLLAR = 36
const BACKSLASH = 92
const BLANK = 32
const isLineEnd = (code: Code) => code !== null && code < -2

/**
 * Keeps prices from being read as formulas, and allows escaped dollars within formulas: "$x > \$5$". Belongs after
 * `remark-math`, which creates the formulas. Without `singleDollarMath`, only two or more dollars enclose one.
 */
export function remarkPlainDollars(this: Processor, { singleDollarMath = true } = {}): void {
  const { micromarkExtensions = [] } = this.data() as { micromarkExtensions?: MathExtension[] }
  const { text, flow } = micromarkExtensions.findLast((extension) => extension.flow?.[DOLLAR])!
  addSyntax(this, {
    text: { [DOLLAR]: formulaOf(text![DOLLAR]!, singleDollarMath ? 1 : 2) },
    flow: { [DOLLAR]: blockOf(flow![DOLLAR]!) },
    disable: { null: ['mathText', 'mathFlow'] },
  })
}

interface MathExtension {
  text?: Record<number, Construct>
  flow?: Record<number, Construct>
}

// ---- formulas within a line -------------------------------------------------------------------------------

/**
 * Creates the same tokens as the construct of `remark-math`, which would end a formula at "\$" and doesn't check for
 * prices.
 */
const formulaOf = ({ resolve }: Construct, leastDollars: number): Construct => ({
  name: 'formulaWithDollars',
  resolve,
  previous(code) {
    return code !== DOLLAR || this.events.at(-1)![1].type === 'characterEscape'
  },
  tokenize(effects, ok, nok) {
    const last = this.events.at(-1)?.[1]
    const before = last ? this.sliceSerialize(last).slice(-2) : ''
    let opened = 0
    let closed = 0
    let begin = this.now()
    let mark: Token
    const start: State = (code) => {
      effects.enter('mathText')
      effects.enter('mathTextSequence')
      return open(code)
    }
    const open: State = (code) => {
      if (code !== DOLLAR) {
        if (opened < leastDollars) return nok(code)
        effects.exit('mathTextSequence')
        begin = this.now()
        return between(code)
      }
      effects.consume(code)
      opened += 1
      return open
    }
    const between: State = (code) => {
      if (code === null) return nok(code)
      if (code === DOLLAR) {
        closed = 0
        mark = effects.enter('mathTextSequence')
        return close(code)
      }
      if (code !== BLANK && !isLineEnd(code)) {
        effects.enter('mathTextData')
        return inside(code)
      }
      const gap = code === BLANK ? 'space' : 'lineEnding'
      effects.enter(gap)
      effects.consume(code)
      effects.exit(gap)
      return between
    }
    const inside: State = (code) => {
      if (code === null || code === BLANK || code === DOLLAR || isLineEnd(code)) {
        effects.exit('mathTextData')
        return between(code)
      }
      effects.consume(code)
      return code === BACKSLASH ? afterBackslash : inside
    }
    const afterBackslash: State = (code) => {
      if (code !== DOLLAR && code !== BACKSLASH) return inside(code)
      effects.consume(code)
      return inside
    }
    const close: State = (code) => {
      if (code === DOLLAR) {
        effects.consume(code)
        closed += 1
        return close
      }
      if (closed !== opened) {
        if (opened === 1) return nok(code)
        mark.type = 'mathTextData'
        return inside(code)
      }
      effects.exit('mathTextSequence')
      effects.exit('mathText')
      const tex = this.sliceSerialize({ start: begin, end: mark.start })
      const isRead = (after: string) =>
        opened === 1 ? isFormula(before, tex, after) : isDisplayedFormula(before, tex)
      return effects.check(nextSigns(isRead), ok, nok)(code)
    }
    return start
  },
})

/** Tests the next two characters, or fewer at the end of the text. */
const nextSigns = (test: (signs: string) => boolean): Construct => ({
  partial: true,
  tokenize(effects, ok, nok) {
    let signs = ''
    const look: State = (code) => {
      if (code === null || signs.length === 2) return test(signs) ? ok(code) : nok(code)
      signs += code < 0 ? ' ' : String.fromCharCode(code)
      effects.consume(code)
      return look
    }
    return (code) => {
      effects.enter('data')
      return look(code)
    }
  },
})

// ---- formulas in lines of their own -----------------------------------------------------------------------

/**
 * Text after dollars at the beginning of a line, as in "$$ – moderate"; otherwise all that follows would be a formula.
 */
const wordsBehindDollars: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    let line = ''
    const inside: State = (code) => {
      if (code === null || isLineEnd(code)) {
        effects.exit('data')
        return isFormulaStart(line.replace(/^\$+/, '')) ? nok(code) : ok(code)
      }
      line += code < 0 ? ' ' : String.fromCharCode(code)
      effects.consume(code)
      return inside
    }
    return (code) => {
      effects.enter('data')
      return inside(code)
    }
  },
}

const blockOf = (standard: Construct): Construct => ({
  ...standard,
  name: 'formulaBlock',
  tokenize(effects, ok, nok) {
    return effects.check(wordsBehindDollars, nok, standard.tokenize.call(this, effects, ok, nok))
  },
})
