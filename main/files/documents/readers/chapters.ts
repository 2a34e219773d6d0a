import type JSZip from 'jszip'
import type { OfficeContentNode } from 'officeparser'

/** Writer keeps the numbers of its chapters apart from their names: "as shown in 2.2" would lead nowhere. */
export async function numberChapters(content: readonly OfficeContentNode[], archive: JSZip): Promise<void> {
  const styles = (await archive.file('styles.xml')?.async('string')) ?? ''
  const levels = (styles.match(/<text:outline-level-style\b[^>]*>/g) ?? []).map((tag) => {
    const read = (name: string) => new RegExp(`:${name}="([^"]*)"`).exec(tag)?.[1] ?? ''
    const [prefix, suffix] = [read('num-prefix'), read('num-suffix')]
    return { format: read('num-format'), prefix, suffix, shown: Number(read('display-levels') || 1) }
  })
  const count: number[] = []
  for (const { type, metadata, children } of content) {
    const { level = 0, style } = (metadata ?? {}) as { level?: number; style?: string }
    const own = levels[level - 1]
    if (type !== 'heading' || style === 'Title' || !children) continue
    count.length = level
    count[level - 1] = (count[level - 1] ?? 0) + 1
    const { format } = own ?? {}
    if (!own || !format) continue
    const numbers = levels.slice(0, level).map((one, at) => writeNumber(count[at] ?? 1, one.format || format))
    children.unshift({
      type: 'text',
      text: `${own.prefix}${numbers.slice(-own.shown).join('.')}${own.suffix} `,
    })
  }
}

const ROMAN = {
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
}

/** OpenDocument names a format by its first number: "1", "a", "A", "i" or "I". */
function writeNumber(number: number, format: string): string {
  let text = String(number)
  if (/a/i.test(format)) text = String.fromCodePoint(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26))
  if (/i/i.test(format)) {
    text = ''
    let rest = number
    for (const [letters, value] of Object.entries(ROMAN)) for (; rest >= value; rest -= value) text += letters
  }
  return /[AI]/.test(format) ? text.toUpperCase() : text
}
