import type { Code, Construct } from 'micromark-util-types'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax'

const DOLLAR = 36
const BACKSLASH = 92
const isBlank = (code: Code) => code === null || code < 0 || code === 32
const isDigit = (code: Code) => code !== null && code >= 48 && code <= 57

/** A dollar whose next one ends a formula: "$x$" and "$ x $" do, "$5 and $10" doesn't. */
const formula: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    return (opening) => {
      effects.enter('data')
      effects.consume(opening)
      return (first) => {
        let previous: Code = null
        if (first === DOLLAR) return nok(first)
        return (function inside(code) {
          if (code === null) return nok(code)
          const isClosing = code === DOLLAR
          if (isClosing && (previous === BACKSLASH || isBlank(previous) !== isBlank(first))) return nok(code)
          effects.consume(code)
          previous = code
          return isClosing ? (next) => (isDigit(next) || next === DOLLAR ? nok(next) : ok(next)) : inside
        })(first)
      }
    }
  },
}

const plainDollar = (hasFormulas: boolean): Construct => ({
  name: 'plainDollar',
  tokenize(effects, ok, nok) {
    const several: Construct = {
      partial: true,
      tokenize: (inner, yes, no) => (code) => {
        inner.enter('data')
        inner.consume(code)
        return (next) => (next === DOLLAR ? yes(next) : no(next))
      },
    }
    return effects.check(several, nok, hasFormulas ? effects.check(formula, nok, asText) : asText)

    function asText(code: Code) {
      effects.enter('data')
      effects.consume(code)
      effects.exit('data')
      return ok
    }
  },
})

/** Keeps sums of money out of the formulas. Belongs after `remark-math`, whose formulas in two dollars it leaves. */
export function remarkPlainDollars(this: Processor, { singleDollarMath = true } = {}): void {
  addSyntax(this, { text: { [DOLLAR]: plainDollar(singleDollarMath) } })
}
