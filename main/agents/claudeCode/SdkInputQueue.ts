import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'

/** What is said to the agent's program, for as long as it runs. It has one reader: the SDK. */
export class SdkInputQueue implements AsyncIterable<SDKUserMessage> {
  private readonly waiting: SDKUserMessage[] = []
  private wake: (() => void) | undefined
  private isClosed = false

  push(message: SDKUserMessage): void {
    if (this.isClosed) return
    this.waiting.push(message)
    this.wake?.()
  }

  /** What was pushed before is still read. */
  close(): void {
    this.isClosed = true
    this.wake?.()
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<SDKUserMessage, void> {
    for (;;) {
      const message = this.waiting.shift()
      if (message) yield message
      else if (this.isClosed) return
      else await new Promise<void>((resolve) => (this.wake = resolve))
    }
  }
}
