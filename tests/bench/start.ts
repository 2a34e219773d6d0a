import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { findBrowser } from '@runtime/browser/findBrowser'

import type { Benchmark } from './types'
import { median } from '../support/median'

const ROUNDS = 7
/** Looking for the page earlier would slow down what is measured. */
const QUIET_MS = 2_000

export const benchmarks: Benchmark[] = [
  {
    name: 'From the command to the first painted page, against a bare browser',
    unit: '×',
    target: 1.3,
    run: async () => (await starts()).painted,
  },
  {
    name: 'From the command to the first text of the page, against a bare browser',
    unit: '×',
    target: 2,
    run: async () => (await starts()).text,
  },
  {
    name: 'The same with 10,000 messages',
    unit: '×',
    target: 2,
    run: async () => (await starts()).textWhenFull,
  },
  {
    name: 'From the command to the first painted page, an installed program against npm start',
    unit: '×',
    target: 1.1,
    run: compareInstalled,
  },
  { name: 'Idle main process', unit: 'MB', target: 150, run: measureMemory },
]

interface Shown {
  painted: number
  text: number
}

let measured: Promise<{ painted: number; text: number; textWhenFull: number }> | undefined
const starts = () => (measured ??= compareStarts())

/** In turns, so that a busy moment of the machine meets all alike. */
async function compareStarts() {
  const rounds: Record<'bare' | 'empty' | 'full', Shown[]> = { bare: [], empty: [], full: [] }
  await withFolders(async (bare, empty, full) => {
    fill(`${full}/data`)
    for (let round = 0; round < ROUNDS; round++) {
      rounds.bare.push(await timeToShow(startBrowser(bare)))
      rounds.empty.push(await timeToShow(startProgram(empty)))
      rounds.full.push(await timeToShow(startProgram(full)))
    }
  })
  const of = (name: keyof typeof rounds, what: keyof Shown) =>
    median(rounds[name].map((shown) => shown[what]))
  for (const name of Object.keys(rounds) as (keyof typeof rounds)[]) {
    console.log(
      `  ${name}: painted ${of(name, 'painted').toFixed(0)} ms, text ${of(name, 'text').toFixed(0)} ms`,
    )
  }
  return {
    painted: of('empty', 'painted') / of('bare', 'painted'),
    text: of('empty', 'text') / of('bare', 'text'),
    textWhenFull: of('full', 'text') / of('bare', 'text'),
  }
}

/** A profile of somebody who has written a lot. */
function fill(folder: string): void {
  mkdirSync(`${folder}/Data`, { recursive: true })
  const file = `${folder}/Data/zentri-studio.sqlite`
  execFileSync(process.execPath, ['tools/seedProfile.ts', file, '--topics=500', '--messages=10000'])
}

/** Linux only. */
async function compareInstalled(): Promise<number> {
  const started: number[] = []
  const installed: number[] = []
  await withFolders(async (first, second) => {
    const folder = path.join(second, 'Vorelith')
    execFileSync(process.execPath, ['tools/package/install.ts', folder])
    for (let round = 0; round < ROUNDS; round++) {
      started.push((await timeToShow(startProgram(first))).painted)
      installed.push((await timeToShow(startProgram(second, [path.join(folder, 'vorelith')]))).painted)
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

async function timeToShow({ child, at, port }: Started): Promise<Shown> {
  await delay(QUIET_MS)
  for (let tries = 0; tries < 100; tries++) {
    const shown = await askPage(port)
    if (shown) {
      await end(child)
      return { painted: shown.painted - at, text: shown.text - at }
    }
    await delay(100)
  }
  throw new Error('No page has painted')
}

/** The bare browser's page is all text; ours paints a picture first. */
const WHEN_SHOWN = `new Promise((resolve) => {
  const { timeOrigin } = performance
  const painted = performance.getEntriesByName('first-contentful-paint')[0]?.startTime
  if (!painted || location.protocol === 'data:')
    return resolve(painted && { painted: timeOrigin + painted, text: timeOrigin + painted })
  const seen = (list) => {
    const text = list.getEntries().find(({ element }) => element && element.tagName !== 'IMG')
    resolve(text && { painted: timeOrigin + painted, text: timeOrigin + text.startTime })
  }
  new PerformanceObserver(seen).observe({ type: 'largest-contentful-paint', buffered: true })
})`

/** When the first page was painted and showed text, or nothing while it has not. */
async function askPage(port: number): Promise<Shown | undefined> {
  const answer = await fetch(`http://127.0.0.1:${port}/json`).catch(() => undefined)
  const targets = ((await answer?.json()) ?? []) as { type: string; webSocketDebuggerUrl: string }[]
  const page = targets.find(({ type }) => type === 'page')
  if (!page) return undefined
  const socket = new WebSocket(page.webSocketDebuggerUrl)
  await once(socket, 'open')
  const reply = once(socket, 'message') as Promise<[MessageEvent<string>]>
  const params = { expression: WHEN_SHOWN, awaitPromise: true, returnByValue: true }
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }))
  const [{ data }] = await reply
  socket.close()
  return (JSON.parse(data) as { result: { result: { value?: Shown } } }).result.result.value
}

async function end(child: ChildProcess): Promise<void> {
  child.kill('SIGTERM')
  if (child.exitCode === null) await once(child, 'exit')
  await delay(500) // The browser's last processes would disturb the next start.
}

async function withFolders(work: (...folders: [string, string, string]) => Promise<void>): Promise<void> {
  const make = () => mkdtempSync(path.join(os.tmpdir(), 'vorelith-bench-'))
  const folders: [string, string, string] = [make(), make(), make()]
  try {
    await work(...folders)
  } finally {
    for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
