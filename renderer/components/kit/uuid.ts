/** A random identifier for things that are made in a window. */
export function uuid(): string {
  return crypto.randomUUID()
}
