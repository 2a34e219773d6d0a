import { isSecretPart, SECRET_NAME, secretsInAddresses } from '@shared/utils/addressSecrets'

/** What is sealed only where it holds a secret: a backup without its keys brings the rest to another computer. In doubt it does. */

/** An address as JSON, or a record with addresses. Of what isn't one of the web yet nobody can tell what it holds. */
export const holdsSecretAddress = (json: string): boolean =>
  secretsInAddresses(json).length > 0 || /(?:^|"baseUrl":)"(?!https?:\/\/)[^"]/.test(json)

/** The arguments of a program: "--api-key abc", "TOKEN=abc", "Authorization: abc", or something that looks like a key. */
export const holdsSecretArgument = (json: string): boolean =>
  ((JSON.parse(json) as string[] | null) ?? []).some((argument, index, all) => {
    const named = [...argument.matchAll(/([\w-]+)["']?\s*[=:]/g)].map(([, name]) => name!)
    const names = argument.startsWith('-') ? [argument, ...named] : named
    return (
      names.some((name) => SECRET_NAME.test(name.replace(/^-+/, ''))) ||
      // The short form of "--password" is also that of "--port".
      (/^-p$/i.test(all[index - 1] ?? '') && !/^\d+$/.test(argument)) ||
      secretsInAddresses(argument).length > 0 ||
      [argument, ...argument.split(/[\s=:,/\\]+/)].some(isSecretPart)
    )
  })
