/** URL scheme of the application's deep links, which open it wherever they are clicked. */
export const VORELITH_PROTOCOL = 'zentristudio'

export interface ProtocolEvents {
  /** A deep link for whichever page waits for it, such as one that signs in. */
  'navigation.protocol_data': { url: string; params: Record<string, string> }
}
