import type { WebSocket } from 'ws'

import { messages } from '../messages'
import type { MessageEvent, WindowRequest } from '../types'
import type { ClientFrame, PageState, ServerFrame } from './client'
import { createCodec } from './codec'
import { createLink, type Link } from './link'

const codec = createCodec()
/** A page that has not come for its messages by then never will. */
const MOST_WAITING = 20_000
const LAST_WORDS_MS = 10_000

/** What the server must know of a page to serve it. */
export interface Visitor {
  /** Who sends: known here, never from what the page says of itself. */
  event(): MessageEvent
  /** A document of the page begins to talk. */
  onArrival(): void
  onState(state: PageState): void
  /** A link names an address that is no page, such as "mailto:". */
  onLeave(url: string): void
  allowsWindow(request: WindowRequest): boolean
}

/** The messages of one page, over all documents and sockets that it will have. */
export class PageConnection {
  private link: Link = createLink()
  private documentId = ''
  private socket: WebSocket | null = null
  /** What was pushed before is for the document that is gone. */
  private sentWhenClosed = 0
  /** Whether the browser or the new document itself was the first to tell of it. */
  private isAnnounced = false
  private isEarly = false
  private ended: PromiseWithResolvers<void> | undefined

  constructor(private readonly visitor: Visitor) {}

  push(channel: string, args: unknown[]): void {
    if (this.link.waiting.length > MOST_WAITING) return
    this.say(['push', channel, args])
  }

  /** The page takes neither clicks nor keys until it is told otherwise. */
  wait(on: boolean): void {
    this.say(['wait', on])
  }

  /** The browser has put another document into the page: from now on everything is for that one. */
  changeDocument(): void {
    if (this.isEarly) {
      this.isEarly = false // It has arrived already.
      return
    }
    this.isAnnounced = true
    this.endSocket()
  }

  accept(socket: WebSocket, documentId: string, known: number): void {
    this.endSocket()
    if (documentId !== this.documentId) this.beginAnew(documentId)
    const { link } = this
    this.socket = socket
    socket.send(String(link.received()))
    link.attach((frame) => socket.send(frame), known)
    socket.on('message', (data: Buffer, isBinary) => {
      const frame = isBinary ? data : data.toString()
      if (link.receive(frame)) this.hear(codec.decode(frame) as ClientFrame, link)
    })
    socket.on('close', () => {
      if (this.socket === socket) this.endSocket()
    })
    // The page connects again by itself.
    socket.on('error', () => socket.terminate())
  }

  /** Tells the page that its window closes; resolves when it has stored everything. */
  async end(): Promise<void> {
    if (!this.socket) return // Nothing was done there yet.
    this.ended = Promise.withResolvers()
    this.say(['end'])
    await this.ended.promise
  }

  /** The page is gone, and its last words may still be on their way: resolves when they have arrived. */
  finish(): Promise<void> {
    const { socket } = this
    setTimeout(() => this.endSocket(), LAST_WORDS_MS).unref()
    return new Promise((resolve) => (socket ? socket.once('close', () => resolve()) : resolve()))
  }

  private endSocket(): void {
    if (!this.socket) return
    this.socket.terminate()
    this.socket = null
    this.link.detach()
    this.sentWhenClosed = this.link.waiting.length
  }

  private beginAnew(documentId: string): void {
    this.isEarly = !this.isAnnounced
    this.isAnnounced = false
    const meantForIt = this.link.waiting.slice(this.sentWhenClosed)
    this.documentId = documentId
    this.sentWhenClosed = 0
    this.link = createLink()
    for (const frame of meantForIt) this.link.send(frame)
    this.visitor.onArrival()
  }

  private hear(frame: ClientFrame, link: Link): void {
    const event = this.visitor.event()
    switch (frame[0]) {
      case 'ask':
        return void this.answer(event, frame[1], frame[2], frame[3], link)
      case 'tell':
        return messages.deliver(event, frame[1], frame[2])
      case 'ended':
        return this.ended?.resolve()
      case 'state':
        return this.visitor.onState(frame[1])
      case 'leave':
        return this.visitor.onLeave(frame[1])
    }
  }

  private async answer(event: MessageEvent, number: number, channel: string, args: unknown[], link: Link) {
    try {
      const reply = await messages.request(event, channel, args)
      this.say(['reply', number, reply], link)
    } catch (error) {
      this.say(['failure', number, error instanceof Error ? error : new Error(String(error))], link)
    }
  }

  /** An answer goes to the document that asked, even when another has taken its place. */
  private say(frame: ServerFrame, link = this.link): void {
    link.send(codec.encode(frame))
  }
}
