type ErrorHook = (error: Error, doing: string) => void

let hook: ErrorHook = (error, doing) => {
  process.emitWarning(`${doing}: ${error.stack ?? error.message}`, 'DesktopRuntime')
}

/**
 * Who hears of failures that no caller can receive, because the order that failed was given long ago: a
 * window that could not be moved, a listener that threw. The application logs them.
 */
export function setErrorHook(next: ErrorHook): void {
  hook = next
}

export function reportError(error: unknown, doing: string): void {
  hook(error instanceof Error ? error : new Error(String(error)), doing)
}
