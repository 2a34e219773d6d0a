/**
 * "My relay" becomes "my-relay-7f3a". People meet the id of a service of their own: other programs name its models by it
 * at the gateway.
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
