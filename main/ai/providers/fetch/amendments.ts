import { parseJsonBody } from './jsonBody'

/**
 * What a service says about a request that it refuses, and the same request as it would take it. This is for relays and
 * servers at home, of which nobody can know what stands behind them; what is known of a service isn't sent there first.
 */

type Body = Record<string, unknown>
type Amend = (body: Body) => Body

function without(name: string): Amend {
  return (body) =>
    name in body ? Object.fromEntries(Object.entries(body).filter(([member]) => member !== name)) : body
}

/** Of the messages of a conversation, whatever the API calls them. */
function changeEach(field: 'messages' | 'input', change: (item: Body) => Body | []): Amend {
  return (body) => {
    const items = body[field]
    return Array.isArray(items) ? { ...body, [field]: (items as Body[]).flatMap(change) } : body
  }
}

/** Wishes without which a question can be answered, too. */
const WISHES = [
  'enable_thinking',
  'thinking_budget',
  'thinking',
  'reasoning',
  'reasoning_effort',
  'prompt_cache_key',
  'stream_options',
  'temperature',
  'top_p',
]
const REFUSED = '(?:not support|unsupported|not permitted|unrecognized|unknown|unexpected|only 1 is allowed)'

interface Amendment {
  says: RegExp
  amend: Amend
  /** It holds for this conversation, not for the service. */
  isOnce?: boolean
}

const AMENDMENTS: readonly Amendment[] = [
  {
    // Something before Claude's thoughts has changed within a turn, such as a history that became too long.
    says: /invalid `?signature`? in `?thinking`? block/i,
    amend: changeEach('messages', ({ content, ...message }) => ({
      ...message,
      content: Array.isArray(content)
        ? content.filter((part: Body) => !String(part['type']).endsWith('thinking'))
        : content,
    })),
    isOnce: true,
  },
  {
    // Only the account can read GPT's thoughts from which they are, and people have several keys, or a new one.
    says: /encrypted content\b.*could not be verified/is,
    amend: changeEach('input', (item) => (item['type'] === 'reasoning' ? [] : item)),
    isOnce: true,
  },
  {
    says: /tools with reasoning_effort are not supported/i,
    amend: (body) => ({ ...body, reasoning_effort: 'none' }),
  },
  {
    says: new RegExp(`reasoning_content\\b.*(?:${REFUSED}|extra_forbidden)`, 'is'),
    amend: changeEach('messages', without('reasoning_content')),
  },
  ...WISHES.map((name) => ({
    says: new RegExp(`${REFUSED}.*\\b${name}\\b|\\b${name}\\b.*${REFUSED}`, 'is'),
    amend: without(name),
  })),
]

/** By whom was asked, and whether for tools: the next request goes out in that form at once. */
const learnt = new Map<string, readonly Amendment[]>()

/** Sends a request, and again in another form when the service has said what is wrong with it. */
export async function sendAmended(
  { host, pathname }: URL,
  init: RequestInit,
  send: (init: RequestInit) => Promise<Response>,
): Promise<Response> {
  const place = `${host}${pathname} `
  const keyOf = (body: Body) => `${place}${String(body['model'])} ${'tools' in body}`
  // Long conversations take time to read: only where something was learnt.
  const isKnown = [...learnt.keys()].some((key) => key.startsWith(place))
  let body = isKnown ? parseJsonBody(init.body) : undefined
  let amendments = (body && learnt.get(keyOf(body))) ?? []
  for (;;) {
    const amended = body && amendments.reduce((given, { amend }) => amend(given), body)
    const response = await send(amended === body ? init : { ...init, body: JSON.stringify(amended) })
    if (response.status !== 400 && response.status !== 422) {
      const lasting = amendments.filter(({ isOnce }) => !isOnce)
      // Only an answer proves that the words of the refusal were understood.
      if (response.ok && body && lasting.length > 0) learnt.set(keyOf(body), lasting)
      return response
    }
    const refusal = await response.text()
    body ??= parseJsonBody(init.body)
    const refused = amended ?? body
    const next =
      refused &&
      AMENDMENTS.find(
        (amendment) =>
          !amendments.includes(amendment) &&
          amendment.says.test(refusal) &&
          amendment.amend(refused) !== refused,
      )
    if (!next) return new Response(refusal, response)
    amendments = [...amendments, next]
  }
}
