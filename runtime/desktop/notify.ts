import type { Notice } from '../types'
import { notifyFromPage } from '../windows/index'
import { connectDBus, type DBus } from './dbus/index'
import { renewTexts } from './dialogs/texts'
import { isHeadless } from './presence'
import { programEntry } from './program'

/** The desktop's own notices carry our name and icon; the browser's serve where it has none. */
export async function notify(notice: Notice): Promise<void> {
  const bus = process.platform === 'linux' && !isHeadless() ? await connectDBus() : null
  if (!bus || !(await notifyOverDBus(bus, notice))) await notifyFromPage(notice)
}

const SERVICE = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}
const CLICK = 'default'
const AS_THE_DESKTOP_LIKES = -1

/** What a click on a notice that is still to be seen does, by the number of the notice. */
const clicks = new Map<number, (() => void) | undefined>()
let listening: DBus | null = null

/** False: the desktop has no service for it. Calling is the way to ask, since that may start one. */
async function notifyOverDBus(bus: DBus, notice: Notice): Promise<boolean> {
  const { title, body = '', silent = false, onClick } = notice
  const entry = programEntry()
  try {
    await listen(bus)
    const [capabilities] = (await bus.call({ ...SERVICE, member: 'GetCapabilities' })) as [string[]]
    const text = capabilities.includes('body-markup') ? escapeMarkup(body) : body
    const hints = {
      ...(entry && { 'desktop-entry': ['s', entry.id] }),
      ...(silent && { 'suppress-sound': ['b', true] }),
    }
    const values = [entry?.name ?? '', 0, entry?.icon ?? '', title, text, [CLICK, renewTexts().open], hints]
    const [id] = (await bus.call({ ...SERVICE, member: 'Notify' }, 'susssasa{sv}i', [
      ...values,
      AS_THE_DESKTOP_LIKES,
    ])) as [number]
    clicks.set(id, onClick)
    return true
  } catch {
    return false
  }
}

async function listen(bus: DBus): Promise<void> {
  if (listening === bus) return
  listening = bus
  clicks.clear()
  await Promise.all([
    bus.onSignal({ ...SERVICE, member: 'ActionInvoked' }, ([id]) => clicks.get(id as number)?.()),
    bus.onSignal({ ...SERVICE, member: 'NotificationClosed' }, ([id]) => clicks.delete(id as number)),
  ])
}

const escapeMarkup = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
