import { decodeIfPossible } from './decodeIfPossible'

/**
 * Secrets in URLs: some services have their key in the address, as in "https://me:pass@host",
 * "https://host/token-abc123/v1" and "https://host/v1?key=…". Ordinary paths stay readable, since an error without them
 * helps nobody.
 */

const ADDRESS = /(?<!\bfile):\/\/([^\s"'<>\\`]+)/g
/**
 * Splits a URL into login, host, path and query. A password may contain characters that end a host elsewhere; digits
 * after a host and a colon are a port.
 */
const PARTS = /^(?:(?:[^/?#]*|[^/?#:[]*:(?!\d*(?:[/?#]|$)).*)(@))?([^/?#]*)([^?#]*)(.*)$/

/** Masks the logins and query values in the URLs of a text, and secrets in their paths. */
export const hideInAddresses = (text: string, hidden = '***'): string =>
  text.replace(ADDRESS, (_address, rest: string) => {
    const [, login, host = '', path = '', query = ''] = PARTS.exec(rest)!
    const shownPath = path.replace(/[^/]+/g, (part) => (isSecretPart(part) && !ID.test(part) ? hidden : part))
    const shownQuery = query
      .replace(/=[^&#]+/g, `=${hidden}`)
      .replace(/[^?&#=]+(?=[&#]|$)/g, (part) => (isSecretPart(part) ? hidden : part))
    return `://${login ? `${hidden}@` : ''}${host}${shownPath}${shownQuery}`
  })

/** Finds the secrets in the URLs of a text, each as written and URL-decoded. */
export const secretsInAddresses = (text: string): string[] =>
  (text.match(/\b[a-z][a-z\d+.-]{0,20}:\/\/[^\s"'<>\\`]+/gi) ?? []).flatMap((address) => {
    const url = URL.parse(address)
    if (!url || url.protocol === 'file:') return []
    const { username, password, pathname, searchParams } = url
    const secrets = [
      password,
      // Without a password the user name is a key; before one it may be anybody's name.
      ...(!password || isSecretPart(username) ? [username] : []),
      ...pathname.split('/').filter(isSecretPart),
      ...[...searchParams].flatMap(([name, value]) =>
        SECRET_NAME.test(name) || isSecretPart(value) ? value : isSecretPart(name) ? name : [],
      ),
    ]
    return [...new Set(secrets.flatMap((secret) => [secret, decodeIfPossible(secret)]))].filter(Boolean)
  })

/** Names of fields whose values are secret. "PWD" alone is a shell's working directory. */
export const SECRET_NAME =
  /api[-_]?key|^key$|token|auth(?!ors?$)|pass|(?<!^|^old)pwd|cookie|secret|credential|private[-_]?key/i
const NAMED = /^(?:api[-_]?)?(?:key|token|secret|auth|pass(?:word)?)[-_=:.~](?=[a-z]*\d)[a-z\d]{4,}$/i
/** A UUID: in most URLs it is just an id, but in the address of a service it may be the key. */
const ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i

export const isSecretPart = (part: string): boolean => NAMED.test(part) || ID.test(part) || isRandom(part)

const MIN_LENGTH = 16
const MIN_RUN = 10
const LETTERS_A_PIECE = 4

/**
 * Whether a text looks like a random key: words and numbers are long runs of one kind of character, while in keys the
 * kind changes every few characters.
 */
const isRandom = (part: string): boolean =>
  part.length >= MIN_LENGTH &&
  part.split(/[^a-z\d]+/i).some((run) => {
    const pieces = run.match(/\d+|[A-Z]?[a-z]+|[A-Z]+/g) ?? []
    return run.length >= MIN_RUN && run.length < pieces.length * LETTERS_A_PIECE
  })
