import { closeSync, mkdirSync, openSync, readdirSync, rmSync, statSync, writeSync } from 'node:fs'
import path from 'node:path'

import { hideInAddresses } from '@shared/utils/addressSecrets'
import { hideSecrets } from '@shared/utils/hideSecrets'

import { localDay } from './localDay'
import { renderValue } from './renderValue'

/** The log levels, most severe first. A logger with a level writes entries that are at least as severe. */
export const LEVEL_MAP = { error: 10, warn: 8, info: 6, debug: 4, verbose: 2, silly: 0, none: -1 } as const
type LogLevel = keyof typeof LEVEL_MAP

type Write = (message: string, ...values: unknown[]) => void
export type ContextLogger = Record<Exclude<LogLevel, 'none'>, Write>

interface LogOptions {
  folder: string
  level: LogLevel
  /** What also goes to the console; "none" keeps it quiet. */
  consoleLevel: LogLevel
}

const KEEP_DAYS = 30
const MAX_FILE_BYTES = 50 * 1024 * 1024
const FLUSH_AFTER_MS = 100
/** Maximum number of entries that wait until the log is opened. A process that never opens it drops the oldest. */
const MAX_WAITING = 1000

const COLORS = { red: 31, green: 32, yellow: 33, blue: 34, magenta: 35, cyan: 36, grey: 90 } as const
const LEVEL_COLORS: Record<Exclude<LogLevel, 'none'>, keyof typeof COLORS> = {
  error: 'red',
  warn: 'yellow',
  info: 'green',
  debug: 'cyan',
  verbose: 'blue',
  silly: 'grey',
}

export const colorText = (text: string, color: keyof typeof COLORS): string =>
  `\u001B[${COLORS[color]}m${text}\u001B[0m`

interface Entry {
  time: Date
  level: Exclude<LogLevel, 'none'>
  context: string
  text: string
}

interface LogFile {
  day: string
  descriptor: number
  size: number
}

/**
 * The log of the program: one file a day, readable by its owner alone. Entries are written together a moment
 * later, errors and the end of the process at once. Secrets are taken out where values are rendered.
 */
class LoggerService {
  private options: LogOptions | undefined
  private waiting: Entry[] = []
  private lines: string[] = []
  private timer: NodeJS.Timeout | undefined
  private file: LogFile | undefined
  private isFinished = false
  private isBroken = false

  withContext(context: string): ContextLogger {
    const write =
      (level: Exclude<LogLevel, 'none'>): Write =>
      (message, ...values) =>
        this.write(level, context, message, values)
    return {
      error: write('error'),
      warn: write('warn'),
      info: write('info'),
      debug: write('debug'),
      verbose: write('verbose'),
      silly: write('silly'),
    }
  }

  /** Opens the log. Entries from before are written first. */
  open(options: LogOptions): void {
    this.options = options
    this.isFinished = false
    this.attempt(() => {
      mkdirSync(options.folder, { recursive: true, mode: 0o700 })
      removeOldLogs(options.folder)
    })
    process.once('exit', this.flush)
    for (const entry of this.waiting.splice(0)) this.put(entry)
  }

  /** Writes what is left and closes the file; nothing is logged after it. */
  finish(): void {
    this.flush()
    process.off('exit', this.flush)
    if (this.file) closeSync(this.file.descriptor)
    this.file = undefined
    this.options = undefined
    this.isFinished = true
  }

  private write(
    level: Exclude<LogLevel, 'none'>,
    context: string,
    message: string,
    values: readonly unknown[],
  ): void {
    if (this.isFinished) return
    if (this.options && !passes(level, this.options.level) && !passes(level, this.options.consoleLevel))
      return
    const text = hideInAddresses(hideSecrets([message, ...values.map(renderValue)].join(' ')))
    const entry = { time: new Date(), level, context, text }
    if (this.options) this.put(entry)
    else if (this.waiting.push(entry) > MAX_WAITING) this.waiting.shift()
  }

  private put({ time, level, context, text }: Entry): void {
    const { options } = this
    if (!options) return
    const head = `${time.toISOString()} ${level.toUpperCase().padEnd(7)} [${context}]`
    if (passes(level, options.consoleLevel)) {
      const shown = process.stderr.isTTY ? colorText(head, LEVEL_COLORS[level]) : head
      process.stderr.write(`${shown} ${text}\n`)
    }
    if (!passes(level, options.level)) return
    this.lines.push(`${head} ${text}\n`)
    if (level === 'error') this.flush()
    else this.timer ??= setTimeout(this.flush, FLUSH_AFTER_MS).unref()
  }

  private readonly flush = (): void => {
    clearTimeout(this.timer)
    this.timer = undefined
    if (this.lines.length === 0 || !this.options) return
    const text = Buffer.from(this.lines.splice(0).join(''))
    const { folder } = this.options
    this.attempt(() => {
      const file = this.fileOfToday(folder)
      if (file.size > MAX_FILE_BYTES) return
      writeSync(file.descriptor, text)
      file.size += text.length
      if (file.size > MAX_FILE_BYTES) writeSync(file.descriptor, 'The log of this day is full.\n')
    })
  }

  /**
   * Runs a write without throwing, because a full or write-protected disk must not end the program. The console reports
   * it once.
   */
  private attempt(write: () => void): void {
    try {
      write()
      this.isBroken = false
    } catch (error) {
      if (!this.isBroken) process.stderr.write(`The log can't be written: ${String(error)}\n`)
      this.isBroken = true
    }
  }

  private fileOfToday(folder: string): LogFile {
    const day = localDay(new Date())
    if (this.file?.day === day) return this.file
    if (this.file) {
      closeSync(this.file.descriptor)
      removeOldLogs(folder)
    }
    const name = path.join(folder, `app.${day}.log`)
    const descriptor = openSync(name, 'a', 0o600)
    return (this.file = { day, descriptor, size: statSync(name).size })
  }
}

export const loggerService = new LoggerService()

const passes = (level: LogLevel, limit: LogLevel): boolean =>
  limit !== 'none' && LEVEL_MAP[level] >= LEVEL_MAP[limit]

function removeOldLogs(folder: string): void {
  const oldest = localDay(new Date(Date.now() - KEEP_DAYS * 24 * 60 * 60 * 1000))
  for (const name of readdirSync(folder)) {
    const day = /^app\.(\d{4}-\d{2}-\d{2})\.log$/.exec(name)?.[1]
    if (day && day < oldest) rmSync(path.join(folder, name), { force: true })
  }
}
