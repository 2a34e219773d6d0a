import type { Code, Construct, Effects, State } from 'micromark-util-types'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax.ts'

const DOLLAR = 36
const BACKSLASH = 92
const isBlank = (code: Code) => code === null || code < 0 || code === 32
const isDigit = (code: Code) => code !== null && code >= 48 && code <= 57
const isWord = (code: Code) => code !== null && code > 0 && /[\p{L}\p{N}]/u.test(String.fromCharCode(code))

/** Takes the dollar on which it stands. */
const takeDollar = (effects: Effects, code: Code, next: State): State => {
  effects.enter('data')
  effects.consume(code)
  return next
}

const severalDollars: Construct = {
  partial: true,
  tokenize: (effects, ok, nok) => (code) =>
    takeDollar(effects, code, (next) => (next === DOLLAR ? ok(next) : nok(next))),
}

/** A dollar whose next one ends a formula: "$x$" and "$ x $" do, "$5 and $10" doesn't. */
const formula: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    const isAfterWord = isWord(this.previous)
    let isPadded = false
    let previous: Code = null
    const begin: State = (code) => {
      isPadded = isBlank(code)
      return isPadded && isAfterWord ? nok(code) : inside(code)
    }
    const inside: State = (code) => {
      if (code === null) return nok(code)
      const isClosing = code === DOLLAR
      if (isClosing && (previous === BACKSLASH || isBlank(previous) !== isPadded)) return nok(code)
      effects.consume(code)
      previous = code
      return isClosing ? end : inside
    }
    const end: State = (code) => (isDigit(code) || code === DOLLAR ? nok(code) : ok(code))
    return (code) => takeDollar(effects, code, begin)
  },
}

const plainDollar = (hasFormulas: boolean): Construct => ({
  name: 'plainDollar',
  tokenize(effects, ok, nok) {
    const asText: State = (code) =>
      takeDollar(effects, code, (next) => {
        effects.exit('data')
        return ok(next)
      })
    return effects.check(severalDollars, nok, hasFormulas ? effects.check(formula, nok, asText) : asText)
  },
})

/** Keeps sums of money out of the formulas. Belongs after `remark-math`, whose formulas in two dollars it leaves. */
export function remarkPlainDollars(this: Processor, { singleDollarMath = true } = {}): void {
  addSyntax(this, { text: { [DOLLAR]: plainDollar(singleDollarMath) } })
}
