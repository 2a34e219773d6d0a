import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { t } from '../core/i18n'
import type { ChannelLogger } from './ChannelAdapter'
import { timing } from './timing'

/** The platform doesn't take the key. To try it again would be of no use, and platforms lock out who does. */
export class RefusedError extends Error {}

/** `reason` is what the platform says of it. */
export const refusedCredentials = (platform: string, reason?: string): RefusedError =>
  new RefusedError([t('channels.refused', { platform }), reason && `(${reason})`].filter(Boolean).join(' '))

/** Nobody has entered the key yet, as in each new channel. */
export class MissingKeyError extends RefusedError {}

interface Connection {
  signal: AbortSignal
  log: ChannelLogger
  /** Opens a connection and settles when it is over. */
  hold(connected: () => void): Promise<void>
  onLost(error: string): void
}

/**
 * Holds one connection after the other, and never two: the next one is opened when the last has come to its end, after a
 * pause that grows with every failure. Resolves when the signal is aborted or the platform refuses the key.
 */
export async function keepConnected({ signal, log, hold, onLost }: Connection): Promise<void> {
  for (let attempt = 1; !signal.aborted; attempt += 1) {
    let connectedAt = Infinity
    let reason = 'The connection was closed'
    let failure: unknown
    try {
      await hold(() => (connectedAt = Date.now()))
    } catch (error) {
      reason = getErrorMessage(error)
      failure = error
    }
    if (signal.aborted) return
    onLost(reason)
    if (failure instanceof MissingKeyError) return log.info(reason)
    if (failure instanceof RefusedError) return log.error(reason)
    if (Date.now() - connectedAt >= timing.stableAfterMs) attempt = 1
    const pause = timing.reconnectMs[attempt - 1] ?? timing.reconnectMs.at(-1)!
    log.warn(`${reason}. Reconnecting in ${pause} ms (attempt ${attempt})`)
    await pauseOrWake(pause, signal)
  }
}

/** A computer that wakes up has its network back, and nobody wants to wait for the end of the pause. */
async function pauseOrWake(milliseconds: number, signal: AbortSignal): Promise<void> {
  const over = Promise.withResolvers<void>()
  const end = () => over.resolve()
  const timer = setTimeout(end, milliseconds)
  const waking = application.getReady('PowerService')?.onDidResume(end)
  signal.addEventListener('abort', end, { once: true })
  if (signal.aborted) end()
  await over.promise
  clearTimeout(timer)
  waking?.dispose()
  signal.removeEventListener('abort', end)
}
