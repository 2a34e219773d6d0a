import { describe, expect, it } from 'vitest'

import { evaluateContextExpr, parseContextExpr } from './contextExpr'
import { canContextExprsOverlap } from './contextOverlap'

describe('conditions', () => {
  it('bind "!" before "==", "==" before "&&" and "&&" before "||"', () => {
    const key = (name: string) => ({ type: 'key', key: name })
    expect(parseContextExpr("a || platform=='darwin' && !!feature.b.enabled")).toEqual({
      type: 'or',
      exprs: [
        key('a'),
        {
          type: 'and',
          exprs: [
            { type: 'equals', key: 'platform', value: 'darwin' },
            { type: 'not', expr: { type: 'not', expr: key('feature.b.enabled') } },
          ],
        },
      ],
    })
    expect(parseContextExpr('(a || b) && c && d')).toMatchObject({ type: 'and', exprs: [{}, {}, {}] })
  })

  it.each([
    ['  ', 'Expected context key or grouped expression', 0],
    ['a & b', 'Unexpected token "&"', 2],
    ["a == 'it\\'s", 'Unterminated string literal', 11],
    ["a == 'x\\", 'Unterminated string literal', 7],
    ['a == 1.2.3', 'Invalid number "1.2.3"', 10],
    ['a == b', 'Expected literal', 2],
    ['a == 1 == 2', 'Unexpected trailing token', 3],
    ['!a == 1', 'Left side of equality must be a context key', 3],
    ['(a', 'Expected ")"', 2],
  ])('refuse %j and say where', (source, message, position) => {
    expect(() => parseContextExpr(source)).toThrow(expect.objectContaining({ message, position, source }))
  })

  it.each([
    ['a', { a: 0 }, false],
    ['a != 1', {}, true],
    ['a == 1', { a: '1' }, false],
    ["a == 'say \\'hi\\''", { a: "say 'hi'" }, true],
    ['toString', {}, false],
    ['a && !b || c', { a: 1 }, true],
  ])('hold or not: %s with %o', (source, values, holds) => {
    const expr = parseContextExpr(source)
    const contexts = [values, new Map(Object.entries(values)), (key: string) => Reflect.get(values, key)]
    // A lookup function answers for itself what it inherits.
    const asked = source === 'toString' ? contexts.slice(0, 2) : contexts
    expect(asked.map((context) => evaluateContextExpr(expr, context))).toEqual(asked.map(() => holds))
  })

  it.each([
    ['a', '!a', false],
    ['a', 'a == false', false],
    ['!a', 'a == 0', true],
    ["a == 'x'", "a == 'y'", false],
    ["a != 'x'", "a == 'y'", true],
    ['a == 1', "a == '1'", false],
    ['!(a && b)', 'a && b', false],
    ['!(a || b)', 'b', false],
    ["platform == 'linux' && (a || b)", "platform != 'linux' || !a", true],
    ["a == 'x' && a == 'y'", undefined, false],
    [undefined, undefined, true],
  ])('can or cannot hold together: %s and %s', (left, right, overlap) => {
    const [one, other] = [left, right].map((source) => (source ? parseContextExpr(source) : undefined))
    expect([canContextExprsOverlap(one, other), canContextExprsOverlap(other, one)]).toEqual([
      overlap,
      overlap,
    ])
  })
})
