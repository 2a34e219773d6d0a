/**
 * What a failure says, for the user. The formatter comes with all of the application's texts, which small
 * windows do without, so it is fetched when something fails.
 */
export async function errorText(failure: unknown): Promise<string> {
  const { formatErrorMessage } = await import('@renderer/services/errors')
  return formatErrorMessage(failure)
}
