/**
 * Timeout for what is true within a moment on a quiet machine. `npm test` sets `PATIENCE` to a minute, since a busy
 * machine may need much longer; a single file at the desk fails after 10 seconds.
 */
export const PATIENCE_MS = (Number(process.env['PATIENCE']) || 10) * 1000
