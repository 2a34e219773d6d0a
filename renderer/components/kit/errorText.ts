/** What a failure says, for the user. */
export function errorText(failure: unknown): string {
  if (failure instanceof Error) return failure.message || failure.name
  return typeof failure === 'string' ? failure : JSON.stringify(failure)
}
