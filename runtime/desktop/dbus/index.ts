/**
 * A small client of the session bus, over which Linux desktops offer their services:
 *
 *   const bus = await connectDBus()             // null: no session bus
 *   await bus?.call({ destination, path, interface, member }, 'sas', ['text', ['list', 'of texts']])
 */
import net from 'node:net'

import { reportError } from '../../errors'
import type { Unsubscribe } from '../../types'
import {
  FAILURE,
  type Message,
  messageLength,
  METHOD_CALL,
  NO_REPLY_EXPECTED,
  readMessage,
  REPLY,
  SIGNAL,
  type Variant,
  writeMessage,
} from './wire'

export type { Variant }

interface DBusMember {
  destination: string
  path: string
  interface: string
  member: string
}

interface DBusSignal extends Omit<DBusMember, 'destination'> {
  /** Only signals whose first value is this text. */
  about?: string
}

/** One interface of an object that we offer to others. */
export interface DBusInterface {
  /** Asked anew each time. */
  properties?: () => Record<string, Variant>
  /** Each takes the values of a call, then the caller's name, and answers with the values of the reply. */
  methods?: Record<string, (...values: never[]) => Variant[] | void>
}

export interface DBus {
  /** How the bus calls this connection. */
  readonly name: string
  /** Settles when the connection has ended. */
  readonly closed: Promise<void>
  /** Resolves with the values of the reply. */
  call(target: DBusMember, signature?: string, values?: unknown[]): Promise<unknown[]>
  onSignal(source: DBusSignal, listener: (values: unknown[]) => void): Promise<Unsubscribe>
  /** Answers calls to an object of ours, given by its interfaces. */
  serve(path: string, interfaces: Record<string, DBusInterface>): Unsubscribe
  emit(source: Omit<DBusMember, 'destination'>, signature?: string, values?: unknown[]): void
}

let shared: Promise<DBus | null> | null = null

/** The connection that all share; most need none of their own. */
export function connectDBus(): Promise<DBus | null> {
  shared ??= openDBus().then((bus) => {
    if (!bus) shared = null
    void bus?.closed.then(() => (shared = null))
    return bus
  })
  return shared
}

export async function openDBus(): Promise<DBus | null> {
  const address = process.env.DBUS_SESSION_BUS_ADDRESS ?? defaultAddress()
  const socketPath = /^unix:(?:.*,)?(path|abstract)=([^,;]+)/.exec(address)
  if (!socketPath) return null
  const [, kind, name = ''] = socketPath
  return open(`${kind === 'abstract' ? '\0' : ''}${decodeURIComponent(name)}`)
}

const defaultAddress = () =>
  process.env.XDG_RUNTIME_DIR ? `unix:path=${process.env.XDG_RUNTIME_DIR}/bus` : ''

const BUS = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

async function open(socketPath: string): Promise<DBus | null> {
  const socket = net.connect(socketPath)
  const replies = new Map<number, PromiseWithResolvers<unknown[]>>()
  const listeners = new Set<{ source: DBusSignal; listener: (values: unknown[]) => void }>()
  const objects = new Map<string, Record<string, DBusInterface>>()
  const closed = Promise.withResolvers<void>()
  let serial = 0

  const send = (message: Omit<Message, 'serial'>): number => {
    socket.write(writeMessage({ ...message, serial: ++serial }))
    return serial
  }

  const call: DBus['call'] = (target, signature = '', values = []) => {
    const reply = Promise.withResolvers<unknown[]>()
    if (socket.destroyed) reply.reject(new Error(CLOSED))
    else replies.set(send({ kind: METHOD_CALL, ...target, signature, values }), reply)
    return reply.promise
  }

  const take = (message: Message) => {
    if (message.kind === METHOD_CALL) return answer(message)
    if (message.kind === SIGNAL) return tell(message)
    const reply = replies.get(message.replyTo ?? 0)
    replies.delete(message.replyTo ?? 0)
    if (message.kind === FAILURE)
      reply?.reject(new Error(`${message.errorName}: ${String(message.values[0])}`))
    else reply?.resolve(message.values)
  }

  const tell = (signal: Message) => {
    for (const { source, listener } of listeners) {
      const { about = signal.values[0] } = source
      const fits =
        source.path === signal.path &&
        source.interface === signal.interface &&
        source.member === signal.member &&
        about === signal.values[0]
      if (fits) listener(signal.values)
    }
  }

  const answer = (request: Message) => {
    const reply = { destination: request.sender, replyTo: request.serial }
    const message = answerCall(objects.get(request.path ?? ''), request)
    if (!(request.flags! & NO_REPLY_EXPECTED)) send({ ...reply, ...message })
  }

  const end = () => {
    for (const reply of replies.values()) reply.reject(new Error(CLOSED))
    replies.clear()
    closed.resolve()
  }

  try {
    await greet(socket)
  } catch {
    return null // An address without a bus behind it: the same as no bus.
  }
  let received = Buffer.alloc(0)
  socket.on('data', (chunk) => {
    received = Buffer.concat([received, chunk])
    for (let length = messageLength(received); received.length >= length; length = messageLength(received)) {
      const message = readMessage(received.subarray(0, length))
      received = received.subarray(length)
      take(message)
    }
  })
  socket.on('error', end).on('close', end).unref()
  const [name] = await call({ ...BUS, member: 'Hello' })
  return {
    name: name as string,
    closed: closed.promise,
    call,

    async onSignal(source, listener) {
      const entry = { source, listener }
      listeners.add(entry)
      const rule =
        `type='signal',path='${source.path}',interface='${source.interface}',member='${source.member}'` +
        (source.about ? `,arg0='${source.about}'` : '')
      await call({ ...BUS, member: 'AddMatch' }, 's', [rule])
      return () => {
        // With the connection the bus forgets the rule itself.
        if (listeners.delete(entry)) call({ ...BUS, member: 'RemoveMatch' }, 's', [rule]).catch(() => {})
      }
    },

    serve(path, interfaces) {
      objects.set(path, interfaces)
      return () => objects.delete(path)
    },

    emit: (source, signature = '', values = []) => void send({ kind: SIGNAL, ...source, signature, values }),
  }
}

const CLOSED = 'The session bus closed the connection'

/** The bus knows the user from the socket itself; the name only has to agree. */
async function greet(socket: net.Socket): Promise<void> {
  const user = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex')
  socket.write(`\0AUTH EXTERNAL ${user}\r\n`)
  const answer = await new Promise<string>((resolve, reject) => {
    socket.once('data', (data) => resolve(data.toString()))
    socket.once('error', reject)
    socket.once('close', () => reject(new Error('closed')))
  })
  if (!answer.startsWith('OK')) throw new Error(answer)
  socket.write('BEGIN\r\n')
}

const PROPERTIES = 'org.freedesktop.DBus.Properties'

/** The reply to somebody who calls an object of ours. */
function answerCall(
  object: Record<string, DBusInterface> | undefined,
  { interface: wanted = '', member = '', values, sender }: Message,
): Pick<Message, 'kind' | 'errorName' | 'signature' | 'values'> {
  const fail = (name: string, text: string) => ({
    kind: FAILURE,
    errorName: `org.freedesktop.DBus.Error.${name}`,
    signature: 's',
    values: [text],
  })
  try {
    const results =
      wanted === PROPERTIES
        ? readProperties(object, member, values as string[])
        : object?.[wanted]?.methods?.[member]
    if (!results) return fail('UnknownMethod', `There is no ${wanted}.${member} here`)
    const reply =
      typeof results === 'function' ? (results(...(values as never[]), sender as never) ?? []) : results
    return {
      kind: REPLY,
      signature: reply.map(([signature]) => signature).join(''),
      values: reply.map(([, value]) => value),
    }
  } catch (error) {
    reportError(error, `answering ${wanted}.${member}`)
    return fail('Failed', 'The call failed')
  }
}

function readProperties(
  object: Record<string, DBusInterface> | undefined,
  member: string,
  [of = '', name = '']: string[],
): Variant[] | undefined {
  const properties = object?.[of]?.properties?.()
  if (member === 'GetAll' && properties) return [['a{sv}', properties]]
  const property = member === 'Get' && properties?.[name]
  return property ? [['v', property]] : undefined
}
