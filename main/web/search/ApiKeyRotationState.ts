/** Which key of each service was used last, so that they take turns. */
export class ApiKeyRotationState {
  private readonly lastKeys = new Map<string, string>()

  /** Nothing when there is none. */
  next(providerId: string, apiKeys: readonly string[]): string | undefined {
    const keys = apiKeys.map((key) => key.trim()).filter(Boolean)
    if (keys.length < 2) return keys[0]
    const key = keys[(keys.indexOf(this.lastKeys.get(providerId) ?? '') + 1) % keys.length]!
    this.lastKeys.set(providerId, key)
    return key
  }

  clear(): void {
    this.lastKeys.clear()
  }
}
