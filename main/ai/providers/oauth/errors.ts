/** Every failure of a sign-in that its caller hears of. Its message never holds a token, a code or an answer. */
export class OAuthServiceError extends Error {
  override readonly name: string = 'OAuthServiceError'
}

/** Nobody is signed in, or no longer. Messages lead from it to the settings of the provider. */
export class SignedOutError extends OAuthServiceError {
  override readonly name = 'SignedOutError'
  readonly i18nKey = 'signed_out'
  readonly statusCode = 401

  constructor(
    message: string,
    readonly providerId: string,
  ) {
    super(message)
  }
}

/** A refresh failed that may work a little later; the person stays signed in. */
export class OAuthTransientError extends OAuthServiceError {
  override readonly name = 'OAuthTransientError'
}

/** The service has refused to give tokens. */
export class OAuthHttpError extends Error {
  override readonly name = 'OAuthHttpError'
  /** Private, and so in no log: services repeat what they refuse. */
  readonly #body: string

  constructor(
    message: string,
    readonly status: number,
    body: string,
  ) {
    super(message)
    this.#body = body
  }

  get body(): string {
    return this.#body
  }
}

/** The sign-in is over for good. Anything else may be a bad moment of the network or of the service. */
export const isTerminalRefreshError = (error: unknown): boolean =>
  error instanceof OAuthHttpError &&
  (error.status === 401 || (error.status === 400 && error.body.includes('invalid_grant')))

const MAX_CAUSES = 5

/** What the log says of a failure: its name, its message and the HTTP status behind it. */
export function describeOAuthError(error: unknown): { name: string; message: string; status?: number } {
  let current = error
  for (let depth = 0; depth < MAX_CAUSES && current instanceof Error; depth += 1) {
    const { name, message, cause } = current
    if ('status' in current && typeof current.status === 'number')
      return { name, message, status: current.status }
    current = cause
  }
  if (error instanceof Error) return { name: error.name, message: error.message }
  return { name: 'UnknownError', message: String(error) }
}
