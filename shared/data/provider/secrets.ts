/** Masks an API key for display and logs: enough to tell two apart, never enough to use. */
export const maskApiKey = (key: string): string =>
  key.length < 16 ? '****' : `${key.slice(0, 4)}****${key.slice(-4)}`

/** The secret to store after a page has sent one back. A missing or masked one keeps the stored secret. */
export const keepStoredSecret = (given: string | undefined, stored: string | undefined): string | undefined =>
  given === undefined || (stored !== undefined && given === maskApiKey(stored)) ? stored : given
