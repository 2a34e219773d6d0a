import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { findBrowser } from '@runtime/browser/findBrowser'

import type { Benchmark } from './types'

const ROUNDS = 7
/** Looking for the page earlier would slow down what is measured. */
const QUIET_MS = 2_000

export const benchmarks: Benchmark[] = [
  {
    name: 'From the command to the first painted page, against a bare browser',
    unit: '×',
    target: 1.5,
    run: compareStarts,
  },
  {
    name: 'From the command to the first painted page, an installed program against npm start',
    unit: '×',
    target: 1.1,
    run: compareInstalled,
  },
  { name: 'Idle main process', unit: 'MB', target: 150, run: measureMemory },
]

/** In turns, so that a busy moment of the machine meets both alike. */
async function compareStarts(): Promise<number> {
  const bare: number[] = []
  const ours: number[] = []
  await withFolders(async (first, second) => {
    for (let round = 0; round < ROUNDS; round++) {
      bare.push(await timeToPaint(startBrowser(first)))
      ours.push(await timeToPaint(startProgram(second)))
    }
  })
  console.log(`  bare browser ${median(bare).toFixed(0)} ms, Vorelith ${median(ours).toFixed(0)} ms`)
  return median(ours) / median(bare)
}

/** Linux only. */
async function compareInstalled(): Promise<number> {
  const started: number[] = []
  const installed: number[] = []
  await withFolders(async (first, second) => {
    const folder = path.join(second, 'Vorelith')
    execFileSync(process.execPath, ['tools/package/install.ts', folder])
    for (let round = 0; round < ROUNDS; round++) {
      started.push(await timeToPaint(startProgram(first)))
      installed.push(await timeToPaint(startProgram(second, [path.join(folder, 'vorelith')])))
    }
  })
  console.log(`  npm start ${median(started).toFixed(0)} ms, installed ${median(installed).toFixed(0)} ms`)
  return median(installed) / median(started)
}

async function measureMemory(): Promise<number> {
  let megabytes = 0
  await withFolders(async (folder) => {
    const { child } = startProgram(folder)
    await delay(10_000)
    // Other systems don't tell it of another process so simply.
    const status = readFileSync(`/proc/${child.pid}/status`, 'utf8')
    megabytes = Number(/VmRSS:\s+(\d+)/.exec(status)![1]) / 1024
    await end(child)
  })
  return megabytes
}

interface Started {
  child: ChildProcess
  at: number
  port: number
}

let nextPort = 9400

function start(program: string, args: string[], port: number, folder: string): Started {
  const at = Date.now()
  const env = { ...process.env, HOME: folder, USERPROFILE: folder }
  return { at, port, child: spawn(program, args, { env, stdio: 'ignore' }) }
}

/** `npm start` and `npm run bench` give Node.js the same options. */
const FROM_SOURCES = [process.execPath, ...process.execArgv, 'tools/start.js']

function startProgram(folder: string, [program, ...given] = FROM_SOURCES): Started {
  const port = nextPort++
  const args = ['--headless', `--user-data-dir=${folder}/data`, `--debug-port=${port}`]
  return start(program!, [...given, ...args], port, folder)
}

function startBrowser(folder: string): Started {
  const port = nextPort++
  const switches = [
    'headless',
    `user-data-dir=${folder}/data`,
    `remote-debugging-port=${port}`,
    'no-first-run',
    'no-default-browser-check',
    'disable-background-networking',
    'disable-component-update',
    'disable-sync',
    ...(process.getuid?.() === 0 ? ['no-sandbox'] : []),
  ]
  const args = [...switches.map((name) => `--${name}`), 'data:text/html,Hello']
  return start(findBrowser()!, args, port, folder)
}

async function timeToPaint({ child, at, port }: Started): Promise<number> {
  await delay(QUIET_MS)
  for (let tries = 0; tries < 100; tries++) {
    const paintedAt = await askPage(port)
    if (paintedAt) {
      await end(child)
      return paintedAt - at
    }
    await delay(100)
  }
  throw new Error('No page has painted')
}

const FIRST_PAINT = `(() => {
  const paint = performance.getEntriesByName('first-contentful-paint')[0]
  return paint ? performance.timeOrigin + paint.startTime : 0
})()`

/** When the first page painted, or nothing while it has not. */
async function askPage(port: number): Promise<number | undefined> {
  const answer = await fetch(`http://127.0.0.1:${port}/json`).catch(() => undefined)
  const targets = ((await answer?.json()) ?? []) as { type: string; webSocketDebuggerUrl: string }[]
  const page = targets.find(({ type }) => type === 'page')
  if (!page) return undefined
  const socket = new WebSocket(page.webSocketDebuggerUrl)
  await once(socket, 'open')
  const reply = once(socket, 'message') as Promise<[MessageEvent<string>]>
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression: FIRST_PAINT } }))
  const [{ data }] = await reply
  socket.close()
  return (JSON.parse(data) as { result: { result: { value: number } } }).result.result.value
}

async function end(child: ChildProcess): Promise<void> {
  child.kill('SIGTERM')
  if (child.exitCode === null) await once(child, 'exit')
  await delay(500) // The browser's last processes would disturb the next start.
}

async function withFolders(work: (first: string, second: string) => Promise<void>): Promise<void> {
  const folders = ['a', 'b'].map((name) => mkdtempSync(path.join(os.tmpdir(), `vorelith-bench-${name}-`)))
  try {
    await work(folders[0]!, folders[1]!)
  } finally {
    for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

const median = (values: number[]): number => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
