import JSZip from 'jszip'
import type { OfficeContentNode } from 'officeparser/slim'

import { toLetters } from './wordNumbers.ts'

/** As OpenDocument calls what Word calls otherwise. */
const FORMATS: Record<string, string> = {
  1: 'decimal',
  a: 'lowerLetter',
  A: 'upperLetter',
  i: 'lowerRoman',
  I: 'upperRoman',
}

/** Writer keeps the numbers of its chapters apart from their names: "as shown in 2.2" would lead nowhere. */
export async function numberChapters(
  content: readonly OfficeContentNode[],
  bytes: Uint8Array,
): Promise<void> {
  const styles = (await (await JSZip.loadAsync(bytes)).file('styles.xml')?.async('string')) ?? ''
  const levels = (styles.match(/<text:outline-level-style\b[^>]*>/g) ?? []).map((tag) => {
    const read = (name: string) => new RegExp(`:${name}="([^"]*)"`).exec(tag)?.[1] ?? ''
    const [prefix, suffix] = [read('num-prefix'), read('num-suffix')]
    return { format: FORMATS[read('num-format')], prefix, suffix, shown: Number(read('display-levels') || 1) }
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
    const numbers = levels.slice(0, level).map((one, at) => toLetters(count[at] ?? 1, one.format ?? format))
    children.unshift({
      type: 'text',
      text: `${own.prefix}${numbers.slice(-own.shown).join('.')}${own.suffix} `,
    })
  }
}
