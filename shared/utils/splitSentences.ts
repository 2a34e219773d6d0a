const SENTENCES = new Intl.Segmenter(undefined, { granularity: 'sentence' })

/** The names of months before which German and Danish put a dot behind the day. */
const MONTHS =
  'januar|jänner|februar|märz|marts|mars|april|mai|maj|juni|juli|august|september|oktober|november|dezember|december|desember'
const DAY_END = /(?<!\d)\d{1,2}\.\s*$/
const MONTH = new RegExp(`^(?:${MONTHS})(?!\\p{L})`, 'iu')

/** The sentences of a text, with the blanks behind them. None ends within "by 31. March". */
export function splitSentences(text: string): { index: number; segment: string }[] {
  const sentences: { index: number; segment: string }[] = []
  for (const { index, segment } of SENTENCES.segment(text)) {
    const last = sentences.at(-1)
    if (last && MONTH.test(segment) && DAY_END.test(last.segment)) last.segment += segment
    else sentences.push({ index, segment })
  }
  return sentences
}
