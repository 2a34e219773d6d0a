const SENTENCES = new Intl.Segmenter(undefined, { granularity: 'sentence' })

/** Names of months before which German and Danish write the day with a full stop. */
const MONTHS =
  'januar|jänner|februar|märz|marts|mars|april|mai|maj|juni|juli|august|september|oktober|november|dezember|december|desember'
const DAY_END = /(?<!\d)\d{1,2}\.\s*$/
const MONTH = new RegExp(`^(?:${MONTHS})(?!\\p{L})`, 'iu')

/** Splits a text into sentences, with the spaces behind them. A date such as "31. März" does not end one. */
export function splitSentences(text: string): { index: number; segment: string }[] {
  const sentences: { index: number; segment: string }[] = []
  for (const { index, segment } of SENTENCES.segment(text)) {
    const last = sentences.at(-1)
    if (last && MONTH.test(segment) && DAY_END.test(last.segment)) last.segment += segment
    else sentences.push({ index, segment })
  }
  return sentences
}
