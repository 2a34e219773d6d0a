/**
 * What a failure says comes with all of the application's texts, which small windows do without, so it is fetched
 * when something fails.
 */
export async function errorText(failure: unknown): Promise<string> {
  const { formatErrorMessage } = await import('@renderer/services/errors')
  return formatErrorMessage(failure)
}

/** `tellFailure` of the services, fetched in the same way. */
export async function tellFailure(error: unknown, failureKey?: string, log?: string): Promise<void> {
  const services = await import('@renderer/services/tellFailure')
  services.tellFailure(error, failureKey, log)
}
