import type { Code, Construct, State, Token } from 'micromark-util-types'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax.ts'
import { isDisplayedFormula, isFormula, isFormulaStart } from './dollars.ts'

const DOLLAR = 36
const BACKSLASH = 92
const BLANK = 32
const isLineEnd = (code: Code) => code !== null && code < -2

/**
 * Keeps sums of money out of the formulas, and lets formulas have some: "$x > \$5$". Belongs after `remark-math`, which
 * makes the formulas. Without `singleDollarMath` only those in several dollars are any.
 */
export function remarkPlainDollars(this: Processor, { singleDollarMath = true } = {}): void {
  const { micromarkExtensions = [] } = this.data() as { micromarkExtensions?: MathExtension[] }
  const { text, flow } = micromarkExtensions.findLast((extension) => extension.flow?.[DOLLAR])!
  addSyntax(this, {
    text: { [DOLLAR]: [plainDollars(singleDollarMath), { ...formula, resolve: text![DOLLAR]!.resolve }] },
    flow: { [DOLLAR]: blockOf(flow![DOLLAR]!) },
    disable: { null: ['mathText', 'mathFlow'] },
  })
}

interface MathExtension {
  text?: Record<number, Construct>
  flow?: Record<number, Construct>
}

// ---- dollars ----------------------------------------------------------------------------------------------

/** Dollars with which a formula begins, since there are as many at its end. */
const beginsFormula = (mostPlain: number): Construct => ({
  partial: true,
  tokenize(effects, ok, nok) {
    const last = this.events.at(-1)?.[1]
    const before = last ? this.sliceSerialize(last).slice(-2) : ''
    let opened = 0
    let closed = 0
    let isEscaped = false
    let start = this.now()
    let end = start
    let after = ''
    const open: State = (code) => {
      if (code !== DOLLAR) {
        start = this.now()
        return opened > mostPlain ? inside(code) : nok(code)
      }
      effects.consume(code)
      opened += 1
      return open
    }
    const inside: State = (code) => {
      if (code === null) return nok(code)
      if (code === DOLLAR && !isEscaped) {
        end = this.now()
        closed = 0
        return close(code)
      }
      isEscaped = code === BACKSLASH && !isEscaped
      effects.consume(code)
      return inside
    }
    const close: State = (code) => {
      if (code === DOLLAR) {
        effects.consume(code)
        closed += 1
        return close
      }
      if (closed === opened) return behind(code)
      return opened === 1 ? nok(code) : inside(code)
    }
    const behind: State = (code) => {
      if (code === null || after.length === 2) {
        const tex = this.sliceSerialize({ start, end })
        const isRead = opened === 1 ? isFormula(before, tex, after) : isDisplayedFormula(before, tex)
        return isRead ? ok(code) : nok(code)
      }
      after += code < 0 ? ' ' : String.fromCharCode(code)
      effects.consume(code)
      return behind
    }
    return (code) => {
      effects.enter('data')
      return open(code)
    }
  },
})

const plainDollars = (hasFormulas: boolean): Construct => ({
  name: 'plainDollars',
  tokenize(effects, ok, nok) {
    const take: State = (code) => {
      if (code === DOLLAR) {
        effects.consume(code)
        return take
      }
      effects.exit('data')
      return ok(code)
    }
    const asText: State = (code) => {
      effects.enter('data')
      return take(code)
    }
    return effects.check(beginsFormula(hasFormulas ? 0 : 1), nok, asText)
  },
})

/** "$$ – moderate" at the beginning of a line; all that follows would be a formula. */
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

// ---- a formula --------------------------------------------------------------------------------------------

/** Makes the same tokens as the construct of `remark-math`, which would end at "\$". */
const formula: Construct = {
  name: 'formulaWithDollars',
  previous(code) {
    return code !== DOLLAR || this.events.at(-1)![1].type === 'characterEscape'
  },
  tokenize(effects, ok, nok) {
    let opened = 0
    let closed = 0
    let mark: Token
    const start: State = (code) => {
      effects.enter('mathText')
      effects.enter('mathTextSequence')
      return open(code)
    }
    const open: State = (code) => {
      if (code !== DOLLAR) {
        effects.exit('mathTextSequence')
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
        mark.type = 'mathTextData'
        return inside(code)
      }
      effects.exit('mathTextSequence')
      effects.exit('mathText')
      return ok(code)
    }
    return start
  },
}
