/**
 * Describes an error for the user. The code for it is imported when something fails, because it needs all texts of the
 * application, which small windows do without.
 */
export async function errorText(failure: unknown): Promise<string> {
  const { formatErrorMessage } = await import('@renderer/services/errors')
  return formatErrorMessage(failure)
}

/** Shows and logs an error with `tellFailure` of the services, which is imported in the same way. */
export async function tellFailure(error: unknown, failureKey?: string, log?: string): Promise<void> {
  const services = await import('@renderer/services/tellFailure')
  services.tellFailure(error, failureKey, log)
}
