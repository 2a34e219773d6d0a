import type { FetchFunction } from '@ai-sdk/provider-utils'

/** Who is signed in to a provider that takes no key. */
export interface Credentials {
  accessToken: string
  accountId?: string | null
}

/**
 * Sends a request under a sign-in. It asks for the request again when the service wants a fresh token, so the
 * request is built from the credentials each time.
 */
export type AuthenticatedFetch = (
  providerId: string,
  buildRequest: (credentials: Credentials) => { input: Parameters<FetchFunction>[0]; init?: RequestInit },
  send: FetchFunction,
  options: {
    notSignedInMessage?: string
    /** The service refuses the sign-in also with a fresh token. */
    onUnauthorized?: (response: Response) => unknown
  },
) => Promise<Response>

let signedIn: AuthenticatedFetch | undefined

/** Whoever keeps the sign-ins serves them here, and ends it with the function returned. */
export function serveSignIns(authenticatedFetch: AuthenticatedFetch): () => void {
  signedIn = authenticatedFetch
  return () => {
    signedIn = undefined
  }
}

export const authenticatedFetch: AuthenticatedFetch = async (providerId, buildRequest, send, options) => {
  if (!signedIn) throw new Error(options.notSignedInMessage)
  return signedIn(providerId, buildRequest, send, options)
}
