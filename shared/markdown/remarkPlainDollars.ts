import type { Code, Construct, State, Token } from 'micromark-util-types'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax.ts'
import { CJK_LETTER, CJK_PUNCTUATION } from './remarkCjk.ts'
import { isBetweenSums } from './sums.ts'

const DOLLAR = 36
const BACKSLASH = 92
const BLANK = 32
const COMMA = 44
const POINT = 46
/** Also those that don't break, as between a sum and its dollar. */
const isBlank = (code: Code) => code === null || code < 0 || /\s/.test(String.fromCharCode(code))
const isLineEnd = (code: Code) => code !== null && code < -2
const isDigit = (code: Code) => code !== null && code >= 48 && code <= 57
const isWord = (code: Code) => code !== null && code > 0 && /[\p{L}\p{N}]/u.test(String.fromCharCode(code))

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

/** Languages without blanks go on right behind a sum: "$10美元，其中$x$". */
const goesOnAfterSum = (code: Code) =>
  code !== null &&
  code > 0 &&
  [CJK_LETTER, CJK_PUNCTUATION].some((signs) => signs.test(String.fromCharCode(code)))

const isCapital = (code: Code) => code !== null && code >= 65 && code <= 90

/** A dollar whose next one ends a formula: "$x$" and "$ x $" do, "$5 and $10" or "5 $ and 10 $" don't. */
const beginsFormula: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    const last = this.events.at(-1)?.[1]
    const isAfterSum = isBlank(this.previous) && last !== undefined && /\d\s$/.test(this.sliceSerialize(last))
    const isAfterWord = isWord(this.previous) || isAfterSum
    let isPadded = false
    /** Nothing but a number has come so far. */
    let isSum: boolean | undefined
    let previous: Code = null
    const isCurrency = isCapital(this.previous)
    const start = this.now()
    const begin: State = (code) => {
      if (isCurrency && isDigit(code)) return nok(code)
      isPadded = isBlank(code)
      return isPadded && isAfterWord ? nok(code) : inside(code)
    }
    const inside: State = (code) => {
      if (code === null || (isSum && goesOnAfterSum(code))) return nok(code)
      isSum = isSum !== false && (isDigit(code) || (isSum === true && (code === COMMA || code === POINT)))
      const isEscaped = previous === BACKSLASH
      const isClosing = code === DOLLAR && !isEscaped
      if (isClosing && isBlank(previous) !== isPadded) return nok(code)
      const isNextSum =
        isClosing &&
        (isPadded || isCapital(previous)) &&
        isBetweenSums('', this.sliceSerialize({ start, end: this.now() }).slice(1))
      effects.consume(code)
      previous = isEscaped ? 0 : code
      if (isNextSum) return endBeforeSum
      return isClosing ? end : inside
    }
    const endBeforeSum: State = (code) => {
      if (!isBlank(code) || code === null) return end(code)
      effects.consume(code)
      return end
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
