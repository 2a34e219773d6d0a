import { SearchQuery, setSearchQuery } from '@codemirror/search'
import { EditorState, type Extension } from '@codemirror/state'

import { searchPattern } from '@shared/utils/searchPattern'

/** What the framework asks of a query once it is made; its types keep this to themselves. */
interface Finder extends Record<'nextMatch' | 'prevMatch' | 'highlight' | 'getReplacement', Find> {
  /** Nothing when there are too many. */
  matchAll: Find<readonly { precise: boolean }[] | null>
}
type Find<Found = unknown> = (...input: unknown[]) => Found
const make = (query: SearchQuery): Finder => (query as unknown as { create(): Finder }).create()

/** Finds "παιδί" for "παιδι" too, as every other search of the program. The panel shows what was typed. */
class AccentQuery extends SearchQuery {
  constructor(private readonly typed: SearchQuery) {
    super(typed)
  }

  create() {
    const { typed } = this
    const query = new SearchQuery({
      search: searchPattern(typed.literal ? typed.search : unquote(typed.search)),
      regexp: true,
      wholeWord: typed.wholeWord,
      literal: typed.literal,
      replace: typed.replace.replaceAll('$', '$$$$'),
    })
    const [loose, exact] = [make(query), make(typed)]
    return {
      spec: this,
      nextMatch: loose.nextMatch.bind(loose),
      prevMatch: loose.prevMatch.bind(loose),
      highlight: loose.highlight.bind(loose),
      getReplacement: loose.getReplacement.bind(loose),
      // All are replaced unseen, and "πού" is another word than "που".
      matchAll: (...input: unknown[]) => {
        const same = exact.matchAll(...input)?.filter(({ precise }) => precise)
        return same?.length === 0 ? loose.matchAll(...input) : (same ?? null)
      },
    }
  }
}

const unquote = (text: string): string =>
  text.replaceAll(/\\([nrt\\])/g, (_, sign: string) => ({ n: '\n', r: '\r', t: '\t' })[sign] ?? sign)

/** Who wants letters as they are, or writes a pattern, gets that. */
export const anyAccents: Extension = EditorState.transactionExtender.of(({ effects }) => {
  const query = effects.findLast((effect) => effect.is(setSearchQuery))?.value
  if (!query?.valid || query.regexp || query.caseSensitive) return null
  return { effects: setSearchQuery.of(new AccentQuery(query)) }
})
