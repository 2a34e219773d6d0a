import { createHash } from 'node:crypto'
import {
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'

import { reportError } from '../errors'

const LOCK = 'SingletonLock'
const SOCKET = 'SingletonSocket'
/** Put behind both names while a browser has them: that one's marks stay as they are. */
const BESIDE_BROWSER = '-2'
/** A holder that is just starting or ending gets this long until it answers or is gone. */
const PATIENCE_MS = 20_000
const ANSWER_MS = 5_000
const SQLITE_BUSY = 5

/** What a second start leaves to the running program. */
interface SecondStart {
  argv: string[]
  workingDirectory: string
}

/** False while this process is ending: the second start then waits for the end and goes on by itself. */
type SecondStartListener = (start: SecondStart) => boolean | void

let held: { release(): void } | null = null

/**
 * Takes the lock of the user-data folder. True: this process is the only one, and `onSecondStart` gets the
 * arguments of every later start. False: another process holds the lock and has this start's arguments.
 * Fails when the holder does not answer.
 */
export async function requestSingleInstanceLock(
  userData: string,
  onSecondStart: SecondStartListener,
): Promise<boolean> {
  mkdirSync(userData, { recursive: true })
  const start: SecondStart = { argv: process.argv, workingDirectory: process.cwd() }
  process.once('exit', releaseSingleInstanceLock)
  const isShared = isHeldByBrowser(userData)
  const ending = isShared ? BESIDE_BROWSER : ''
  const isTaken = async () =>
    (!isShared && (await handOver(userData, '', start))) || handOver(userData, BESIDE_BROWSER, start)
  for (const giveUpAt = Date.now() + PATIENCE_MS; Date.now() < giveUpAt; await delay(50)) {
    const lock = (held = lockFile(path.join(userData, LOCK + ending)))
    // Asked even with the lock in hand: a lock file copied or opened by a careless tool can lose its hold.
    if (await isTaken()) {
      releaseSingleInstanceLock()
      return false
    }
    if (lock) {
      const stopListening = listen(userData, ending, onSecondStart)
      held = {
        release() {
          stopListening()
          lock.release()
        },
      }
      return true
    }
  }
  throw new Error(`Another process uses "${userData}" and does not answer`)
}

/**
 * The previous generation was a browser itself and may still be running on the same folder. Its lock is a link to
 * "host-process".
 */
function isHeldByBrowser(userData: string): boolean {
  try {
    return process.kill(Number(/-(\d+)$/.exec(readlinkSync(path.join(userData, LOCK)))?.[1]), 0)
  } catch {
    return false // No link, or its process is gone.
  }
}

/** Gives the lock back. Happens by itself when the process exits, and the system does it after a crash. */
export function releaseSingleInstanceLock(): void {
  held?.release()
  held = null
}

/**
 * An exclusive SQLite transaction on an empty file is a file lock of the operating system, the only kind that
 * ends with its process and needs no guess whether a lock left behind is stale.
 */
function lockFile(file: string): { release(): void } | null {
  const identity = () => statSync(file, { bigint: true, throwIfNoEntry: false })?.ino
  closeSync(openSync(file, 'a', 0o600))
  const expected = identity()
  const database = new DatabaseSync(file)
  try {
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
  } catch (error) {
    database.close()
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return null
    throw error
  }
  // The last holder may have removed the file between our opening and our locking it.
  if (expected === undefined || identity() !== expected) {
    database.close()
    return null
  }
  return {
    release() {
      if (process.platform !== 'win32') {
        rmSync(file, { force: true }) // Before the lock ends, or it could be the next holder's file.
        database.close()
        return
      }
      database.close()
      try {
        rmSync(file, { force: true })
      } catch {
        // Windows removes no open file: the next holder has it already.
      }
    },
  }
}

/** True when the running program has taken the arguments. */
async function handOver(userData: string, ending: string, start: SecondStart): Promise<boolean> {
  const address = addressOf(userData, ending)
  if (process.platform !== 'win32' && !existsSync(address)) return false
  const socket = net.connect(address)
  socket.setTimeout(ANSWER_MS, () => socket.destroy(new Error('No answer')))
  try {
    // A line, since nothing but the whole connection can be ended on Windows.
    socket.write(`${JSON.stringify(start)}\n`)
    return (await text(socket)) === 'taken'
  } catch {
    return false // Nobody listens yet or any more: the lock decides.
  }
}

function listen(userData: string, ending: string, onSecondStart: SecondStartListener): () => void {
  const answer = async (socket: net.Socket) => {
    let request = ''
    for await (const piece of socket.setEncoding('utf8').iterator({ destroyOnReturn: false })) {
      request += piece
      if (request.endsWith('\n')) break
    }
    const start = JSON.parse(request) as SecondStart
    socket.end(onSecondStart(start) === false ? 'ending' : 'taken')
  }
  const server = net.createServer((socket) => {
    socket.on('error', () => socket.destroy()) // The other start gave up; it reports that itself.
    answer(socket).catch((error) => {
      socket.destroy()
      reportError(error, 'taking the arguments of a second start')
    })
  })
  server.on('error', (error) => reportError(error, 'listening for further starts'))
  const address = makeAddress(userData, ending)
  server.listen(address).unref()
  return () => {
    server.close()
    if (process.platform === 'win32') return
    const socket = path.join(userData, SOCKET + ending)
    rmSync(socket, { force: true })
    if (address !== socket) rmSync(path.dirname(address), { recursive: true, force: true })
  }
}

/** The system limits the length of a socket's path. Deep folders hold a link to a socket elsewhere. */
const LONGEST_ADDRESS = 100

function makeAddress(userData: string, ending: string): string {
  if (process.platform === 'win32') return addressOf(userData, ending)
  const socket = path.join(userData, SOCKET + ending)
  rmSync(socket, { force: true })
  if (Buffer.byteLength(socket) <= LONGEST_ADDRESS) return socket
  const elsewhere = path.join(mkdtempSync(path.join(os.tmpdir(), 'instance-')), SOCKET)
  symlinkSync(elsewhere, socket)
  return elsewhere
}

function addressOf(userData: string, ending: string): string {
  if (process.platform === 'win32') {
    const name = createHash('sha256').update(path.resolve(userData).toLowerCase()).digest('hex')
    return `\\\\.\\pipe\\instance-${name}`
  }
  const socket = path.join(userData, SOCKET + ending)
  const isLink = lstatSync(socket, { throwIfNoEntry: false })?.isSymbolicLink()
  return isLink ? readlinkSync(socket) : socket
}
