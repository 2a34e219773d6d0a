/**
 * Conditions over named context keys: `platform == 'darwin' && !feature.selection.enabled`. Commands, keybinding
 * rules and menus carry them, and the main process and the windows read them alike.
 */
export type ContextExpr =
  | { type: 'key'; key: string }
  | { type: 'not'; expr: ContextExpr }
  | { type: 'and' | 'or'; exprs: ContextExpr[] }
  | { type: 'equals' | 'notEquals'; key: string; value: ContextLiteral }

export type ContextLiteral = string | number | boolean

/** Values of the context keys that a condition is evaluated with. */
export type CommandContext =
  | ReadonlyMap<string, unknown>
  | Readonly<Record<string, unknown>>
  | ((key: string) => unknown)

/** Whether the condition holds; an absent one always does. */
export function evaluateContextExpr(expr: ContextExpr | undefined, context: CommandContext): boolean {
  switch (expr?.type) {
    case undefined:
      return true
    case 'key':
      return Boolean(readContextValue(context, expr.key))
    case 'not':
      return !evaluateContextExpr(expr.expr, context)
    case 'and':
      return expr.exprs.every((part) => evaluateContextExpr(part, context))
    case 'or':
      return expr.exprs.some((part) => evaluateContextExpr(part, context))
    case 'equals':
      return readContextValue(context, expr.key) === expr.value
    case 'notEquals':
      return readContextValue(context, expr.key) !== expr.value
  }
}

function readContextValue(context: CommandContext, key: string): unknown {
  if (typeof context === 'function') return context(key)
  if (context instanceof Map) return (context as ReadonlyMap<string, unknown>).get(key)
  return Object.hasOwn(context, key) ? (context as Record<string, unknown>)[key] : undefined
}

export function parseContextExpr(source: string): ContextExpr {
  return new Parser(source, tokenize(source)).parse()
}

/** Syntax error in a condition. `position` counts characters when splitting into tokens failed, else tokens. */
class ContextExprParseError extends Error {
  override readonly name = 'ContextExprParseError'

  constructor(
    message: string,
    readonly source: string,
    readonly position: number,
  ) {
    super(message)
  }
}

type Operator = '&&' | '||' | '==' | '!=' | '!' | '(' | ')'

type Token =
  | { type: 'operator'; value: Operator }
  | { type: 'string'; value: string }
  | { type: 'number'; value: number }
  | { type: 'boolean'; value: boolean }
  | { type: 'identifier'; value: string }
  | { type: 'eof'; value?: undefined }

const OPERATORS: ReadonlySet<string> = new Set<Operator>(['&&', '||', '==', '!=', '!', '(', ')'])
const isOperator = (text: string): text is Operator => OPERATORS.has(text)

function tokenize(source: string): Token[] {
  const tokens: Token[] = []
  let at = 0

  const fail = (message: string): never => {
    throw new ContextExprParseError(message, source, at)
  }
  const take = (pattern: RegExp): string | undefined => {
    const run = pattern.exec(source.slice(at))?.[0]
    at += run?.length ?? 0
    return run
  }
  const takeString = (): string => {
    const quote = source[at++]
    let text = ''
    while (source[at] !== quote) {
      // A backslash escapes the next character.
      if (source[at] === '\\' && at + 1 < source.length) at += 1
      else if (at >= source.length || source[at] === '\\') fail('Unterminated string literal')
      text += source[at++]
    }
    at += 1
    return text
  }

  while (at < source.length) {
    if (take(/^\s+/)) continue
    const operator = [source.slice(at, at + 2), source[at]!].find(isOperator)
    if (operator) {
      tokens.push({ type: 'operator', value: operator })
      at += operator.length
    } else if (source[at] === '"' || source[at] === "'") {
      tokens.push({ type: 'string', value: takeString() })
    } else if (/\d/.test(source[at]!)) {
      const run = take(/^[\d.]+/)!
      const value = Number(run)
      if (!Number.isFinite(value)) fail(`Invalid number "${run}"`)
      tokens.push({ type: 'number', value })
    } else {
      const word = take(/^[a-z_][\w.]*/i) ?? fail(`Unexpected token "${source[at]}"`)
      if (word === 'true' || word === 'false') tokens.push({ type: 'boolean', value: word === 'true' })
      else tokens.push({ type: 'identifier', value: word })
    }
  }
  return [...tokens, { type: 'eof' }]
}

/** Recursive-descent parser: one method for each level of precedence, the lowest first. */
class Parser {
  private at = 0

  constructor(
    private readonly source: string,
    private readonly tokens: readonly Token[],
  ) {}

  parse(): ContextExpr {
    const expr = this.parseOr()
    if (this.token.type !== 'eof') this.fail('Unexpected trailing token')
    return expr
  }

  private parseOr(): ContextExpr {
    const exprs = [this.parseAnd()]
    while (this.takeOperator('||')) exprs.push(this.parseAnd())
    return exprs.length > 1 ? { type: 'or', exprs } : exprs[0]!
  }

  private parseAnd(): ContextExpr {
    const exprs = [this.parseComparison()]
    while (this.takeOperator('&&')) exprs.push(this.parseComparison())
    return exprs.length > 1 ? { type: 'and', exprs } : exprs[0]!
  }

  private parseComparison(): ContextExpr {
    const left = this.parseUnary()
    const type = this.takeOperator('==') ? 'equals' : this.takeOperator('!=') ? 'notEquals' : undefined
    if (!type) return left
    if (left.type !== 'key') return this.fail('Left side of equality must be a context key')
    return { type, key: left.key, value: this.parseLiteral() }
  }

  private parseUnary(): ContextExpr {
    if (this.takeOperator('!')) return { type: 'not', expr: this.parseUnary() }
    const { token } = this
    if (token.type === 'identifier') {
      this.at += 1
      return { type: 'key', key: token.value }
    }
    if (!this.takeOperator('(')) return this.fail('Expected context key or grouped expression')
    const expr = this.parseOr()
    if (!this.takeOperator(')')) this.fail('Expected ")"')
    return expr
  }

  private parseLiteral(): ContextLiteral {
    const { token } = this
    if (token.type !== 'string' && token.type !== 'number' && token.type !== 'boolean') {
      return this.fail('Expected literal')
    }
    this.at += 1
    return token.value
  }

  private get token(): Token {
    return this.tokens[this.at]!
  }

  private takeOperator(operator: Operator): boolean {
    const isNext = this.token.type === 'operator' && this.token.value === operator
    if (isNext) this.at += 1
    return isNext
  }

  private fail(message: string): never {
    throw new ContextExprParseError(message, this.source, this.at)
  }
}
