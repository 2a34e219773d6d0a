/** The answer of one turn on its way into a chat. Exactly one of the three ends it. */
export interface Reply {
  /** It has grown. `read` gives what may be shown of it, and is asked only when something is shown. */
  update(read: () => string): void
  /** Delivers all of it. */
  finish(text: string): Promise<void>
  fail(reason: string): Promise<void>
  /** There was nothing to say. */
  drop(): void
}

/** For platforms that can't change what was sent. */
export function plainReply(send: (text: string) => Promise<void>): Reply {
  let read = () => ''
  return {
    update: (newer) => void (read = newer),
    finish: send,
    // What was said before is worth reading, too.
    fail: (reason) => send([read().trim(), `Error: ${reason}`].filter(Boolean).join('\n\n')),
    drop: () => {},
  }
}
