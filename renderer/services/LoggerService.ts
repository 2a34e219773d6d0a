/* oxlint-disable no-console -- the console is where a page's log is read. */
import { serializeError, toSerializable } from '@shared/ai/serializedError'

export const LEVEL = {
  ERROR: 'error',
  WARN: 'warn',
  INFO: 'info',
  DEBUG: 'debug',
  VERBOSE: 'verbose',
  SILLY: 'silly',
  NONE: 'none',
} as const
type LogLevel = (typeof LEVEL)[keyof typeof LEVEL]

/** Higher is more severe. */
export const LEVEL_MAP: Readonly<Record<LogLevel, number>> = {
  error: 10,
  warn: 8,
  info: 6,
  debug: 4,
  verbose: 2,
  silly: 0,
  none: -1,
}

export const IS_WORKER = typeof window === 'undefined'
const environment = IS_WORKER ? undefined : window.runtime?.process.env
export const IS_DEV = environment?.NODE_ENV === 'development'
export const DIAGNOSTICS_ENABLED = Boolean(environment?.ZS_DIAGNOSTICS)
export const DEFAULT_LEVEL: LogLevel = IS_DEV || DIAGNOSTICS_ENABLED ? 'silly' : 'info'

export type Log = (message: string, ...values: unknown[]) => void
export type Logger = Readonly<Record<Exclude<LogLevel, 'none'>, Log>>

/**
 * Gives each module a logger under its name:
 *
 *     const logger = loggerService.withContext('PreferenceService')
 */
export class LoggerService {
  private source = resolveWindowSourceFromMeta()

  /** For workers, which have no page that names them. */
  initWindowSource(source: string): this {
    this.source = source
    return this
  }

  withContext(context: string): Logger {
    const log =
      (level: Exclude<LogLevel, 'none'>): Log =>
      (message, ...values) =>
        this.write(level, context, message, values)
    return {
      error: log('error'),
      warn: log('warn'),
      info: log('info'),
      debug: log('debug'),
      verbose: log('verbose'),
      silly: log('silly'),
    }
  }

  private write(level: Exclude<LogLevel, 'none'>, context: string, message: string, values: unknown[]): void {
    if (LEVEL_MAP[level] < LEVEL_MAP[DEFAULT_LEVEL]) return
    const print = level === 'verbose' || level === 'silly' ? console.debug : console[level]
    print(`[${context}] ${message}`, ...values)
    if (level === 'error' || level === 'warn') this.tellMainProcess(level, context, message, values)
  }

  private tellMainProcess(
    level: 'error' | 'warn',
    context: string,
    message: string,
    values: unknown[],
  ): void {
    const log = IS_WORKER ? undefined : window.api?.log
    const entry = { level, source: this.source, context, message }
    try {
      log?.write({ ...entry, values })
    } catch {
      // Functions, elements and the like can't travel.
      const plain = (value: unknown) =>
        value instanceof Error ? serializeError(value) : toSerializable(value)
      log?.write({ ...entry, values: values.map(plain) })
    }
  }
}

export const WINDOW_SOURCE_META_NAME = 'logger-window-source'

/** The kind of window, as its page names itself; "" when it doesn't. */
export function resolveWindowSourceFromMeta(): string {
  if (IS_WORKER) return ''
  return (
    document.querySelector<HTMLMetaElement>(`meta[name="${WINDOW_SOURCE_META_NAME}"]`)?.content.trim() ?? ''
  )
}

export const loggerService = new LoggerService()
