/** Any non-empty value of ZS_DIAGNOSTICS, also "0", switches the start-up profile and slow-call reports on. */
export const DIAGNOSTICS_ENABLED = Boolean(process.env.ZS_DIAGNOSTICS)

/** Durations in milliseconds above which a call is logged as slow, while diagnostics are on. */
export const SLOW_THRESHOLD_MS = { dbQuery: 15, ipcHandler: 50, dataApiRequest: 50 } as const
