/** Creates an API key for the application's local gateway. */
export function createGatewayKey(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(24))
  return `zs-${Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')}`
}
