/** Links that begin with it and "://" are for this program, wherever they are clicked. */
export const VORELITH_PROTOCOL = 'zentristudio'

export interface ProtocolEvents {
  /** A link that the main process leaves to whichever page waits for it, such as one that signs in. */
  'navigation.protocol_data': { url: string; params: Record<string, string> }
}
