/** A key as it may be shown and recorded: enough to tell two apart, never enough to use. */
export const maskApiKey = (key: string): string =>
  key.length < 16 ? '****' : `${key.slice(0, 4)}****${key.slice(-4)}`

/** What to store when a page hands a secret back: the one it was shown masked, or not at all, stays. */
export const keepStoredSecret = (given: string | undefined, stored: string | undefined): string | undefined =>
  given === undefined || (stored !== undefined && given === maskApiKey(stored)) ? stored : given
