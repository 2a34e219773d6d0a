/**
 * Creates a readable id for a provider that the user adds: "My relay" becomes "my-relay-7f3a". Other programs use it at
 * the gateway to name the provider's models.
 */
export function createProviderId(name: string): string {
  const words = name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .match(/[a-z0-9]+/g)
  const ending = crypto.randomUUID().slice(0, 4)
  return `${(words ?? ['service']).join('-').slice(0, 40)}-${ending}`.replace(/-{2,}/, '-')
}
