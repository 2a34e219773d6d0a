import { reportError } from '../errors'
import type { Display, Displays, Rectangle } from '../types'
import { askProgram } from './askProgram'
import { powerShellProgram } from './windowsProgram'
import { isX11Session } from './x11/index'
import { openConnection } from './x11/connection'
import { createMonitors, type Monitors } from './x11/monitors'

const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 }

/** What headless runs get, and everybody until the system has answered. */
const MADE_UP: Display = { id: 'default', bounds: SCREEN, workArea: SCREEN, scaleFactor: 1, isPrimary: true }

/** Asking for displays when the answer is older than this starts a new question in the background. */
const FRESH_MS = 10_000

let known: Display[] = [MADE_UP]
let ask: (() => Promise<Display[]>) | null = null
let askedAt = Infinity
let monitors: Monitors | null = null
const firstAnswer = Promise.withResolvers<void>()

/** Asks the system; `prepareDesktop` calls it once. Afterwards `displays` answers at once and stays up to date. */
export async function refreshDisplays(): Promise<void> {
  askedAt = Date.now()
  try {
    ask ??= await findSource()
    const found = await ask()
    if (found.length)
      known = found.map((display, index) => ({ ...display, isPrimary: index === primaryOf(found) }))
    if (known[0]!.id !== MADE_UP.id) firstAnswer.resolve()
  } catch (error) {
    reportError(error, 'asking the system for its displays')
  }
}

export const displays: Displays = {
  getAll: () => current(),
  getPrimary: () => current().find((display) => display.isPrimary)!,
  getMatching: (rectangle) => matching(current(), rectangle),
  getPointer: async () => (await monitors?.readPointer()) ?? null,
  whenKnown: () => firstAnswer.promise,
}

/** Told by the first page of the browser, which knows best how large it draws. */
export function learnScale(scale: number): void {
  if (monitors?.learnScale(scale)) void refreshDisplays()
}

function current(): Display[] {
  if (Date.now() - askedAt > FRESH_MS) void refreshDisplays()
  return known
}

/** Some systems name none. */
const primaryOf = (all: Display[]) =>
  Math.max(
    0,
    all.findIndex((display) => display.isPrimary),
  )

/** The display that overlaps the rectangle most, else the nearest. */
export function matching(all: Display[], rectangle: Rectangle): Display {
  const best = all.toSorted(
    (a, b) =>
      overlap(b.bounds, rectangle) - overlap(a.bounds, rectangle) ||
      distance(a.bounds, rectangle) - distance(b.bounds, rectangle),
  )
  return best[0]!
}

/** How much two stretches have in common; negative: the gap between them. */
const common = (start: number, length: number, otherStart: number, otherLength: number) =>
  Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart)

const across = (a: Rectangle, b: Rectangle) => common(a.x, a.width, b.x, b.width)
const down = (a: Rectangle, b: Rectangle) => common(a.y, a.height, b.y, b.height)

const overlap = (a: Rectangle, b: Rectangle) => Math.max(0, across(a, b)) * Math.max(0, down(a, b))
const distance = (a: Rectangle, b: Rectangle) =>
  Math.hypot(Math.min(0, across(a, b)), Math.min(0, down(a, b)))

async function findSource(): Promise<() => Promise<Display[]>> {
  if (process.platform === 'linux') {
    if (!isX11Session()) return async () => [MADE_UP]
    monitors = await createMonitors(await openConnection(process.env.DISPLAY!))
    monitors.onChanged(refreshDisplays)
    return monitors.read
  }
  return process.platform === 'darwin' ? askMac : askWindows
}

/** Measured from the lower left corner of the first screen, upwards. */
const MAC_SCREENS = `
ObjC.import('AppKit')
const area = ({ origin, size }) => ({ x: origin.x, y: origin.y, width: size.width, height: size.height })
JSON.stringify(ObjC.unwrap($.NSScreen.screens).map((screen) => ({
  id: String(screen.deviceDescription.objectForKey('NSScreenNumber').intValue),
  bounds: area(screen.frame),
  workArea: area(screen.visibleFrame),
  scaleFactor: screen.backingScaleFactor,
})))`

async function askMac(): Promise<Display[]> {
  const screens = JSON.parse(
    await askProgram('osascript', ['-l', 'JavaScript', '-e', MAC_SCREENS]),
  ) as Display[]
  const height = screens[0]?.bounds.height ?? 0
  const fromTop = (area: Rectangle) => ({ ...area, y: height - area.y - area.height })
  return screens.map((screen, index) => ({
    ...screen,
    bounds: fromTop(screen.bounds),
    workArea: fromTop(screen.workArea),
    isPrimary: index === 0,
  }))
}

/** PowerShell isn't aware of the scale and so gets the units that the browser uses. */
const WINDOWS_SCREENS = `
Add-Type -AssemblyName System.Windows.Forms
function area($r) { @{ x = $r.X; y = $r.Y; width = $r.Width; height = $r.Height } }
$dpi = (Get-ItemProperty 'HKCU:\\Control Panel\\Desktop\\WindowMetrics').AppliedDPI
$screens = [System.Windows.Forms.Screen]::AllScreens | ForEach-Object { @{
  id = $_.DeviceName; bounds = area $_.Bounds; workArea = area $_.WorkingArea
  isPrimary = $_.Primary; scaleFactor = $(if ($dpi) { $dpi / 96 } else { 1 }) } }
ConvertTo-Json @($screens) -Depth 3`

async function askWindows(): Promise<Display[]> {
  const options = ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_SCREENS]
  return JSON.parse(await askProgram(powerShellProgram(), options)) as Display[]
}
