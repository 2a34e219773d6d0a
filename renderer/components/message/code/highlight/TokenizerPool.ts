import { createHighlighterCoreSync, type LanguageRegistration, type ThemeRegistration } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'

import { ExpiringCache } from './ExpiringCache'
import { StreamTokenizer } from './StreamTokenizer'
import type { HighlightChunkResult, HighlightRequest } from './types'

const MINUTE = 60_000

/** Keeps a tokenizer for every caller. The worker has one, and so has the page when it must do without. */
export class TokenizerPool {
  readonly highlighter = createHighlighterCoreSync({
    langs: [],
    themes: [],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  })
  private readonly tokenizers = new ExpiringCache<StreamTokenizer>({ max: 100, ttl: 15 * MINUTE })

  load(languages: LanguageRegistration[], themes: ThemeRegistration[]): void {
    const loaded = [...this.highlighter.getLoadedLanguages(), ...this.highlighter.getLoadedThemes()]
    const isNew = ({ name }: { name?: string }) => !loaded.includes(name ?? '')
    this.highlighter.loadThemeSync(...themes.filter(isNew))
    this.highlighter.loadLanguageSync(...languages.filter(isNew))
  }

  /** Undefined when what came before the chunk is no longer known; the caller then begins anew. */
  highlight({ callerId, language, theme, start, chunk }: HighlightRequest): HighlightChunkResult | undefined {
    const key = `${callerId}-${language}-${theme}`
    const known = this.tokenizers.get(key)
    if (start > 0 && known?.length !== start) return undefined
    const tokenizer = start > 0 && known ? known : new StreamTokenizer(this.highlighter, language, theme)
    // One that fails half-way is not used again.
    this.cleanup(callerId)
    const result = tokenizer.append(chunk)
    this.tokenizers.set(key, tokenizer)
    return result
  }

  cleanup(callerId: string): void {
    this.tokenizers.deleteAll((key) => key.startsWith(`${callerId}-`))
  }
}
