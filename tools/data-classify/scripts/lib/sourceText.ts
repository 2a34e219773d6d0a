/** Writes values of the data files as TypeScript source. */

/** Marks a default that is an expression, such as the name of a constant. */
export const EXPRESSION = 'VALUE: '

export function formatDefaultValue(value: unknown): string {
  if (value === null || value === undefined) return 'null'
  if (typeof value === 'string') {
    return value.startsWith(EXPRESSION) ? value.slice(EXPRESSION.length) : quote(value)
  }
  if (Array.isArray(value)) return `[${value.map(formatDefaultValue).join(', ')}]`
  if (typeof value !== 'object') return JSON.stringify(value)
  const fields = Object.entries(value).map(
    ([name, field]) => `${fieldName(name)}: ${formatDefaultValue(field)}`,
  )
  return `{ ${fields.join(', ')} }`
}

/** JSON escapes all that a literal must not hold; only the quotes trade places. */
export function quote(text: string): string {
  const escaped = JSON.stringify(text)
    .slice(1, -1)
    .replaceAll(String.raw`\"`, '"')
    .replaceAll("'", String.raw`\'`)
  return `'${escaped}'`
}

const fieldName = (name: string) => (/^[a-z_$][\w$]*$/i.test(name) ? name : quote(name))
