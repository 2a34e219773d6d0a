import { PROGRAM_NAME, PROGRAM_VERSION } from '../core/program'

/** Many pages refuse who doesn't look like a browser at all. */
export const USER_AGENT = `Mozilla/5.0 (compatible; ${PROGRAM_NAME}/${PROGRAM_VERSION})`

export const PAGE_REQUEST_HEADERS = {
  'User-Agent': USER_AGENT,
  Accept: 'text/html,application/xhtml+xml,text/plain;q=0.9,*/*;q=0.8',
}

/** Services show their users which program has used their key. */
export const SERVICE_REQUEST_HEADERS = { 'X-Title': PROGRAM_NAME }
