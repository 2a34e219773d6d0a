/* oxlint-disable no-console -- the one place where the library speaks; the window's logger takes it over from the console. */

interface Log {
  warn(message: string, details?: unknown): void
  error(message: string, details?: unknown): void
}

/** Reports mistakes in the use of the library under the name of the module that noticed them. */
export function logFor(context: string): Log {
  const say = (level: 'warn' | 'error') => (message: string, details?: unknown) =>
    console[level](`[${context}] ${message}`, ...(details === undefined ? [] : [details]))
  return { warn: say('warn'), error: say('error') }
}
