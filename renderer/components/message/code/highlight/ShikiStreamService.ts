import type { Element } from 'hast'

import { loggerService } from '@renderer/services/LoggerService'

import { ExpiringCache } from './ExpiringCache'
import { loadGrammar, loadTheme } from './grammars'
import { HighlightWorker } from './HighlightWorker'
import type { TokenizerPool } from './TokenizerPool'
import { applyHighlight, type HighlightChunkResult, type HighlightRequest, type TokenLine } from './types'

const logger = loggerService.withContext('ShikiStreamService')

const MINUTE = 60_000
const MAX_WORKER_STARTS = 2
/** Where there is no worker, the page gets room to breathe after this many characters. */
const MAIN_THREAD_PIECE = 4000

/**
 * Colours code while it comes. Each caller hands in its whole text again and again; only what is new is read, by a
 * worker. Without a worker the page does it itself, in small pieces.
 */
export class ShikiStreamService {
  private readonly codeCache = new ExpiringCache<string>({ max: 100, ttl: 30 * MINUTE })
  /** Callers for whom the worker failed; the page serves them. */
  private readonly workerDegradationCache = new ExpiringCache<true>({
    max: 500,
    ttl: 720 * MINUTE,
    renewsOnUse: false,
  })
  private worker: HighlightWorker | undefined
  private workerStart: Promise<HighlightWorker | undefined> | undefined
  private failedWorkerStarts = 0
  private mainThread: TokenizerPool | undefined

  /**
   * How to get from the caller's lines to those of the new text. A caller has one request at a time, and an id that no
   * other has.
   */
  async highlightStreamingCode(
    code: string,
    language: string,
    theme: string,
    callerId: string,
  ): Promise<HighlightChunkResult> {
    const key = `${callerId}-${language}-${theme}`
    const last = this.codeCache.get(key)
    if (code === '') {
      this.cleanupTokenizers(callerId)
      return { lines: [], recall: -1 }
    }
    if (code === last) return { lines: [], recall: 0 }
    this.codeCache.set(key, last ?? '')
    try {
      const names = { callerId, language, theme }
      const start = last && code.startsWith(last) ? last.length : 0
      const more =
        start > 0 ? await this.highlightCodeChunk({ ...names, start, chunk: code.slice(start) }) : undefined
      // Whoever reads it may have forgotten what came before: then the caller gets all lines anew.
      const result = more ?? {
        ...(await this.highlightCodeChunk({ ...names, start: 0, chunk: code }))!,
        recall: -1,
      }
      // A caller that was forgotten meanwhile has dropped its lines, and has to get them all next time.
      if (this.codeCache.get(key) !== undefined) this.codeCache.set(key, code)
      return result
    } catch (error) {
      logger.error('Failed to highlight streaming code:', error)
      this.cleanupTokenizers(callerId)
      return { lines: toPlainLines(code), recall: -1 }
    }
  }

  /** Forgets what is known of a caller's text. */
  cleanupTokenizers(callerId: string): void {
    this.codeCache.deleteAll((key) => key.startsWith(`${callerId}-`))
    this.worker?.send({ type: 'cleanup', callerId }).catch((error: unknown) => {
      logger.warn('Failed to cleanup worker tokenizer:', error)
    })
    this.mainThread?.cleanup(callerId)
  }

  /** Finished code as the element that the theme dresses. */
  async highlightToElement(code: string, language: string, theme: string): Promise<Element> {
    const { highlighter, ...names } = await this.prepareMainThread(language, theme)
    const { children } = highlighter.codeToHast(code, { lang: names.language, theme: names.theme })
    return children.find((child) => child.type === 'element')!
  }

  dispose(): void {
    this.worker?.end()
    this.worker = this.workerStart = this.mainThread = undefined
    this.failedWorkerStarts = 0
    this.codeCache.deleteAll(() => true)
    this.workerDegradationCache.deleteAll(() => true)
  }

  private async highlightCodeChunk(request: HighlightRequest): Promise<HighlightChunkResult | undefined> {
    const { callerId } = request
    const worker = this.workerDegradationCache.get(callerId) ? undefined : await this.startWorker()
    if (worker) {
      try {
        const [language, theme] = await Promise.all([loadGrammar(request.language), loadTheme(request.theme)])
        await worker.load(language, theme)
        return await worker.send({
          ...request,
          language: language.name,
          theme: theme.name,
          type: 'highlight',
        })
      } catch (error) {
        this.workerDegradationCache.set(callerId, true)
        logger.error(
          `Worker highlight failed for callerId ${callerId}, permanently falling back to main thread:`,
          error,
        )
      }
    }
    return this.highlightWithMainThread(request)
  }

  // ---- the worker -----------------------------------------------------------------------------------------

  private startWorker(): Promise<HighlightWorker | undefined> {
    if (!('Worker' in globalThis) || this.failedWorkerStarts >= MAX_WORKER_STARTS)
      return Promise.resolve(undefined)
    return (this.workerStart ??= this.initWorker())
  }

  private async initWorker(): Promise<HighlightWorker | undefined> {
    let worker: HighlightWorker | undefined
    try {
      worker = new HighlightWorker()
      await worker.send({ type: 'init' })
      this.failedWorkerStarts = 0
      return (this.worker = worker)
    } catch (error) {
      logger.warn('Failed to initialize worker, falling back to main thread:', error)
      worker?.end()
      this.failedWorkerStarts += 1
      this.workerStart = undefined
      return undefined
    }
  }

  // ---- the page itself ------------------------------------------------------------------------------------

  private async prepareMainThread(language: string, theme: string) {
    const [module, grammar, loadedTheme] = await Promise.all([
      import('./TokenizerPool'),
      loadGrammar(language),
      loadTheme(theme),
    ])
    const pool = (this.mainThread ??= new module.TokenizerPool())
    pool.load(grammar.registrations, loadedTheme.registrations)
    return { pool, highlighter: pool.highlighter, language: grammar.name, theme: loadedTheme.name }
  }

  private async highlightWithMainThread(
    request: HighlightRequest,
  ): Promise<HighlightChunkResult | undefined> {
    const { pool, language, theme } = await this.prepareMainThread(request.language, request.theme)
    let whole: HighlightChunkResult | undefined
    for (let from = 0; from < request.chunk.length; from += MAIN_THREAD_PIECE) {
      if (from > 0) await new Promise((resolve) => setTimeout(resolve))
      const chunk = request.chunk.slice(from, from + MAIN_THREAD_PIECE)
      const piece = pool.highlight({ ...request, language, theme, start: request.start + from, chunk })
      if (!piece) return undefined
      whole = whole ? { lines: applyHighlight(whole.lines, piece), recall: whole.recall } : piece
    }
    return whole
  }
}

const toPlainLines = (code: string): TokenLine[] => code.split(/\r?\n/).map((content) => [{ content }])

export const shikiStreamService = new ShikiStreamService()
