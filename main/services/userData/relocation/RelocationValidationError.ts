import type { RelocationReason } from '@shared/ipc/userData'

/** The folder doesn't fit; `reason` says to programs why, the message to people. */
export class RelocationValidationError extends Error {
  override readonly name = 'RelocationValidationError'

  constructor(
    readonly reason: RelocationReason,
    text: string,
    location: string,
  ) {
    super(`${text} ${location}`)
  }
}
