import { spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { afterAll, beforeAll, expect, it, vi } from 'vitest'

import { openConnection, request, type X11Connection } from './connection'
import { connectX11, type X11 } from './index'
import { createMonitors } from './monitors'
import { createProtocol, type Protocol } from './protocol'
import { createX11 } from './windows'

const isThere = (program: string) => spawnSync(program, ['-version']).error === undefined
const canRun = process.platform === 'linux' && isThere('Xvfb') && isThere('openbox')

const folder = mkdtempSync(path.join(os.tmpdir(), 'x11-test-'))
const programs: ChildProcess[] = []
let connection: X11Connection
let x: Protocol
let x11: X11

/** A display of our own that lets nobody in without the secret, with a window manager on it. */
async function startDisplay(): Promise<void> {
  const secret = randomBytes(16)
  const field = (bytes: Buffer) => Buffer.concat([Buffer.from([0, bytes.length]), bytes])
  const any = Buffer.from([0xff, 0xff])
  const authority = path.join(folder, 'authority')
  const method = Buffer.from('MIT-MAGIC-COOKIE-1')
  writeFileSync(
    authority,
    Buffer.concat([any, field(Buffer.alloc(0)), field(Buffer.alloc(0)), field(method), field(secret)]),
  )
  const screen = ['-displayfd', '3', '-screen', '0', '1200x800x24', '-auth', authority]
  const server = spawn('Xvfb', screen, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  programs.push(server)
  const number = await new Promise<string>((resolve) =>
    server.stdio[3]!.on('data', (data) => resolve(String(data).trim())),
  )
  vi.stubEnv('DISPLAY', `:${number}`)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  vi.stubEnv('XAUTHORITY', authority)
  programs.push(spawn('openbox', { stdio: 'ignore', env: { ...process.env, HOME: folder } }))
}

beforeAll(async () => {
  if (!canRun) return
  await startDisplay()
  connection = await openConnection(process.env.DISPLAY!)
  x = createProtocol(connection)
  x11 = (await connectX11())!
  await vi.waitFor(async () => expect(await x.getNumbers(x.root, '_NET_SUPPORTING_WM_CHECK')).toHaveLength(1))
})

afterAll(() => {
  vi.unstubAllEnvs()
  for (const program of programs.toReversed()) program.kill()
  rmSync(folder, { recursive: true, force: true })
})

let lastWindow = 0

/** A plain window as any program makes it, before it is shown. */
async function makeWindow(title: string, role = 'plain'): Promise<number> {
  const window = connection.firstId + ++lastWindow
  const place = Buffer.alloc(12)
  ;[100, 80, 300, 200, 0, 1].forEach((value, i) => place.writeUInt16LE(value, 2 * i))
  connection.tell(request(1, 0, window, x.root, place, 0, 0))
  const setText = async (name: string, type: string, text: string) => {
    const value = Buffer.from(text)
    connection.tell(request(18, 0, window, await x.atom(name), await x.atom(type), 8, value.length, value))
  }
  await setText('_NET_WM_NAME', 'UTF8_STRING', title)
  await setText('WM_CLASS', 'STRING', 'tester\0Tester\0')
  await setText('WM_WINDOW_ROLE', 'STRING', role)
  await x.setNumbers(window, '_NET_WM_PID', 'CARDINAL', [process.pid])
  return window
}

async function openWindow(title: string): Promise<number> {
  const window = await makeWindow(title)
  await soon(async () => {
    x.map(window) // A window manager that is just starting overlooks the first request.
    expect(await x.getNumbers(window, 'WM_STATE')).toHaveLength(2)
  })
  return window
}

const isShown = async (window: number) => (await connection.ask(request(3, 0, window))).readUInt8(26) === 2
const active = async () => (await x.getNumbers(x.root, '_NET_ACTIVE_WINDOW'))[0]
const has = async (window: number, state: string) =>
  (await x.getNumbers(window, '_NET_WM_STATE')).includes(await x.atom(state))
const soon = (check: () => Promise<void>) => vi.waitFor(check, { interval: 20 })

it.runIf(canRun)('hides a window and shows it as it was, without taking the focus when asked', async () => {
  const window = await openWindow('localhost/page')
  await x11.setTitle(window, 'Größe')
  const other = await openWindow('Other')
  expect(await x11.findWindow({ title: 'Größe', pid: process.pid, wmClass: 'Tester' })).toBe(window)
  expect(await x11.findWindow({ title: 'Größe', pid: 1 })).toBeNull()

  await x11.setBounds(window, { x: 420, y: 310 })
  await x11.setAbove(window, true)
  await x11.focus(other)
  await soon(async () =>
    expect([await has(window, '_NET_WM_STATE_ABOVE'), await active()]).toEqual([true, other]),
  )
  const place = await x.positionOf(window)

  await x11.hide(window)
  await soon(async () =>
    expect([await isShown(window), await x.getNumbers(window, 'WM_STATE')]).toEqual([false, []]),
  )
  expect(await x11.findWindow({ title: 'Größe' })).toBe(window)
  await x11.show(window, { focus: false })
  await soon(async () =>
    expect([await isShown(window), await has(window, '_NET_WM_STATE_ABOVE')]).toEqual([true, true]),
  )
  expect([await x.positionOf(window), await active()]).toEqual([place, other])

  await x11.focus(window)
  await soon(async () => expect(await active()).toBe(window))
  await x11.setOnAllWorkspaces(window, true)
  await soon(async () => expect(await x.getNumbers(window, '_NET_WM_DESKTOP')).toEqual([0xffffffff]))
  await x11.hide(0xdead) // A window that closed meanwhile.
})

it.runIf(canRun)('hides a window that its program shows at once, and no other', async () => {
  const other = await openWindow('Other')
  await x11.focus(other)
  await soon(async () => expect(await active()).toBe(other))
  let expected = 0
  let neighbour = 0
  const hidden = await x11.hideNext({ pid: process.pid, role: 'new' }, async () => {
    neighbour = await makeWindow('Neighbour')
    await x11.setFocusable(neighbour, false)
    expected = await makeWindow('Newcomer', 'new')
    await soon(async () => expect(await x.parentOf(expected)).not.toBe(x.root))
    x.map(neighbour)
    x.map(expected)
  })
  await soon(async () => expect(await x.getNumbers(neighbour, 'WM_STATE')).toHaveLength(2))
  expect([hidden, await isShown(expected), await isShown(neighbour)]).toEqual([expected, false, true])
  expect([await x.parentOf(expected), await active()]).toEqual([x.root, other])

  await x11.setAbove(expected, true)
  await x11.setBounds(expected, { x: 420, y: 310 })
  await x11.show(expected)
  await soon(async () =>
    expect([await has(expected, '_NET_WM_STATE_ABOVE'), await active()]).toEqual([true, expected]),
  )
  expect(await x.positionOf(expected)).toEqual({ x: 420, y: 310 })
})

it.runIf(canRun)('gives a window its colour before its program draws', async () => {
  let window = 0
  await x11.colorNext({ role: 'new' }, 0xff123456, async () => {
    window = await makeWindow('Newcomer', 'new')
    await delay(100) // As long as the browser takes before it shows one.
    x.map(window)
  })
  await soon(async () => {
    const onePixel = Buffer.from([10, 0, 10, 0, 1, 0, 1, 0])
    const image = await connection.ask(request(73, 2, window, onePixel, 0xffffffff))
    expect(image.readUInt32LE(32) & 0xffffff).toBe(0x123456)
  })
})

it.runIf(canRun)('keeps a window that the window manager had taken just before', async () => {
  const ours = await openConnection(process.env.DISPLAY!)
  const REPARENT = 7
  const frame = await makeWindow('Frame')
  const overtaken = (order: Buffer) => {
    if (order.readUInt8(0) === REPARENT && order.readUInt32LE(8) === ours.firstId) {
      ours.tell(request(REPARENT, 0, order.readUInt32LE(4), frame, 0))
    }
    ours.tell(order)
  }
  const late = createX11({ ...ours, tell: overtaken })
  const window = await late.hideNext({ role: 'new' }, async () => {
    const newcomer = await makeWindow('Newcomer', 'new')
    await soon(async () => expect(await x.parentOf(newcomer)).toBe(ours.firstId))
    x.map(newcomer)
  })
  expect(await x.parentOf(window!)).toBe(x.root)
  await late.show(window!)
  await soon(async () => expect(await isShown(window!)).toBe(true))
  ours.close()
})

it.runIf(canRun)('leaves the window to its program when we end before it is shown', async () => {
  const ours = await openConnection(process.env.DISPLAY!)
  let window = 0
  const hiding = createX11(ours).hideNext({ role: 'new' }, async () => {
    window = await makeWindow('Newcomer', 'new')
    await soon(async () => expect(await x.parentOf(window)).not.toBe(x.root))
    ours.close()
  })
  await expect(hiding).rejects.toThrow('closed')
  await soon(async () => expect(await isShown(window)).toBe(true))
})

it.runIf(canRun)('knows the monitors', async () => {
  const [monitor, ...others] = await (await createMonitors(connection)).read()
  expect(others).toEqual([])
  expect(monitor).toMatchObject({ bounds: { x: 0, y: 0, width: 1200, height: 800 }, scaleFactor: 1 })
})
