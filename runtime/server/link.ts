type Frame = string | Uint8Array<ArrayBuffer>

/**
 * One end of a connection that outlives its socket. Both ends count what arrived; after a break each says its
 * count, and the other sends again what is missing. So nothing is lost, doubled or out of order.
 *
 * The function also runs in pages, where its source text is sent: it may use nothing outside of itself.
 */
export interface Link {
  /** Frames without an acknowledgement, the oldest first. */
  readonly waiting: readonly Frame[]
  send(frame: Frame): void
  /** A socket is open, and the other end has `known` of our frames. */
  attach(write: (frame: Frame) => void, known: number): void
  detach(): void
  /** Answers false for an acknowledgement, which is no message. */
  receive(frame: unknown): boolean
  /** How many messages have arrived. */
  received(): number
}

export function createLink(): Link {
  const ACKNOWLEDGE = 'A'
  /** Often enough that little is kept, seldom enough to cost nothing. */
  const MOST_UNACKNOWLEDGED = 32
  const LARGE = 256 * 1024

  const waiting: Frame[] = []
  let forgotten = 0
  let received = 0
  let acknowledged = 0
  let write: ((frame: Frame) => void) | null = null

  const forget = (known: number) => {
    waiting.splice(0, known - forgotten)
    forgotten = known
  }

  return {
    waiting,
    send(frame) {
      waiting.push(frame)
      write?.(frame)
    },
    attach(next, known) {
      forget(known)
      write = next
      for (const frame of waiting) write(frame)
    },
    detach: () => (write = null),
    receive(frame) {
      if (typeof frame === 'string' && frame.startsWith(ACKNOWLEDGE)) {
        forget(Number(frame.slice(1)))
        return false
      }
      received += 1
      const size = typeof frame === 'string' ? frame.length : (frame as ArrayBuffer).byteLength
      if (received - acknowledged >= MOST_UNACKNOWLEDGED || size > LARGE) {
        acknowledged = received
        write?.(ACKNOWLEDGE + received)
      }
      return true
    },
    received: () => received,
  }
}
