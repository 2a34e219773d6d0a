import type { Code, Construct, State, Token } from 'micromark-util-types'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax.ts'
import { isFormula } from './dollars.ts'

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
  const resolve = micromarkExtensions.findLast(({ text }) => text?.[DOLLAR])?.text![DOLLAR]?.resolve
  addSyntax(this, {
    text: { [DOLLAR]: [plainDollar(singleDollarMath), { ...formula, resolve }] },
    disable: { null: ['mathText'] },
  })
}

interface MathExtension {
  text?: Record<number, Construct>
}

// ---- a dollar ---------------------------------------------------------------------------------------------

/** Takes the dollar on which it stands. */
const takeDollar = (effects: Parameters<Construct['tokenize']>[0], code: Code, next: State): State => {
  effects.enter('data')
  effects.consume(code)
  return next
}

const severalDollars: Construct = {
  partial: true,
  tokenize: (effects, ok, nok) => (code) =>
    takeDollar(effects, code, (next) => (next === DOLLAR ? ok(next) : nok(next))),
}

/** A dollar whose next one ends a formula. */
const beginsFormula: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    const last = this.events.at(-1)?.[1]
    const before = last ? this.sliceSerialize(last).slice(-2) : ''
    const start = this.now()
    let tex = ''
    let after = ''
    let isEscaped = false
    const inside: State = (code) => {
      if (code === null) return nok(code)
      const isClosing = code === DOLLAR && !isEscaped
      if (isClosing) tex = this.sliceSerialize({ start, end: this.now() }).slice(1)
      isEscaped = code === BACKSLASH && !isEscaped
      effects.consume(code)
      return isClosing ? behind : inside
    }
    const behind: State = (code) => {
      if (code === null || after.length === 2) return isFormula(before, tex, after) ? ok(code) : nok(code)
      after += code < 0 ? ' ' : String.fromCharCode(code)
      effects.consume(code)
      return behind
    }
    return (code) => takeDollar(effects, code, inside)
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
    return effects.check(
      severalDollars,
      nok,
      hasFormulas ? effects.check(beginsFormula, nok, asText) : asText,
    )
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
