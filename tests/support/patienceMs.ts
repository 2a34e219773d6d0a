/**
 * How long tests wait for what is true on a quiet machine within a moment: a busy one may need much longer. At the
 * desk, `PATIENCE=5` (seconds) shows sooner that something hangs.
 */
export const PATIENCE_MS = (Number(process.env['PATIENCE']) || 60) * 1000
