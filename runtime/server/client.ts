import type { Codec } from './codec'
import type { Link } from './link'

/**
 * The page's way to this process. The runtime runs the bridge script (`PagePreferences.bridge`) inside of a
 * function whose only parameter is `pageTransport`. So the bridge finds it as a name of its own,
 *
 *     declare const pageTransport: PageTransport
 *     window.api = { greet: (name) => pageTransport.invoke('greet', name) }
 *
 * while neither the page's scripts nor its frames ever can: there is no global to find. It runs in the top frame
 * of the application's own pages alone, before their first script.
 */
interface PageTransport {
  /** "darwin", "win32" or "linux". */
  readonly platform: string
  /** `RuntimeOptions.environment`. */
  readonly environment: Readonly<Record<string, string | undefined>>
  /** Asks the handler of the channel; fails with the handler's error. */
  invoke<Reply = unknown>(channel: string, ...args: unknown[]): Promise<Reply>
  send(channel: string, ...args: unknown[]): void
  /** Hears what `Page.send` pushes; gives back the function that ends it. */
  on(channel: string, listener: (...args: never[]) => void): () => void
  /** Where the page can load a file of the user: "file:///a.png" gives an address for `src` and `fetch`. */
  fileAddress(fileUrl: string): string
  /** Where the page reaches a route of `pageServer.handleBytes`. */
  bytesAddress(route: string): string
  /** The path of a picked, dropped or pasted file; an empty text for one that was never on the disk. */
  pathOf(file: File): Promise<string>
}

/** What the runtime tells its half in the page. */
export interface PageIdentity {
  platform: string
  environment: Record<string, string | undefined>
  /** Address prefix of everything that only this page may reach; holds its token. */
  guarded: string
}

/** Kinds of frames: [kind, number or channel, ...]. */
export type ClientFrame =
  | ['ask', number, string, unknown[]]
  | ['ended']
  | ['tell', string, unknown[]]
  | ['state', PageState]
  | ['leave', string]
export type ServerFrame =
  | ['reply', number, unknown]
  | ['failure', number, unknown]
  | ['push', string, unknown[]]
  | ['wait', boolean]
  | ['end']

/** What a page knows of its window before anybody else does. */
export interface PageState {
  focused: boolean
  /** Changes whenever the window may have moved or changed its size or state. */
  place: string
  /** Changes with the zoom and with the screen. */
  scale: number
}

/**
 * The client itself; its source text is sent to the page, so it may use nothing outside of itself.
 */
export function connectPage(identity: PageIdentity, codec: Codec, link: Link): PageTransport {
  const RECONNECT_MS = 200
  const LOOK_MS = 250
  /** Windows in waiting lie hidden for hours, and people move the one that they work in. */
  const UNFOCUSED_LOOK_MS = 1_000
  /** Tab behind the last control leads round to the first, and through the browser's frame: the window keeps the focus. */
  const ROUND_MS = 50
  /** What takes longer is no reason to keep a window open. */
  const LAST_ANSWER_MS = 1_000
  const USER_EVENTS =
    'keydown wheel contextmenu dragover drop pointerdown pointerup mousedown mouseup click auxclick dblclick'

  const listeners = new Map<string, Set<{ listener: (...args: never[]) => void }>>()
  const questions = new Map<number, PromiseWithResolvers<unknown> & { askedAt: number }>()
  // Only this document's messages go on after a break; a reloaded page begins anew.
  const documentId = crypto.randomUUID()
  const say = (frame: ClientFrame) => link.send(codec.encode(frame))
  let lastQuestion = 0
  let files = 0

  function connect(): void {
    const address = `${identity.guarded}/messages?document=${documentId}&received=${link.received()}`
    const socket = new WebSocket(address.replace(/^http/, 'ws'))
    socket.binaryType = 'arraybuffer'
    socket.onmessage = (first) => {
      link.attach((frame) => socket.send(frame), Number(first.data))
      socket.onmessage = ({ data }) => {
        if (link.receive(data)) hear(codec.decode(data as string | ArrayBuffer) as ServerFrame)
      }
    }
    socket.onclose = () => {
      link.detach()
      setTimeout(connect, RECONNECT_MS)
    }
  }

  function hear(frame: ServerFrame): void {
    if (frame[0] === 'end') return end()
    if (frame[0] === 'wait') return wait(frame[1])
    if (frame[0] === 'push') {
      for (const { listener } of listeners.get(frame[1]) ?? []) {
        try {
          listener(...(frame[2] as never[]))
        } catch (error) {
          reportError(error) // One broken listener must not keep the others from hearing.
        }
      }
      return
    }
    const question = questions.get(frame[1])
    questions.delete(frame[1])
    if (frame[0] === 'reply') question?.resolve(frame[2])
    else question?.reject(frame[2])
  }

  function invoke<Reply>(channel: string, ...args: unknown[]): Promise<Reply> {
    const question = { ...Promise.withResolvers<unknown>(), askedAt: performance.now() }
    const number = ++lastQuestion
    try {
      say(['ask', number, channel, args])
      questions.set(number, question)
    } catch (error) {
      question.reject(error)
    }
    return question.promise as Promise<Reply>
  }

  /**
   * The window closes. The browser would not tell the page, or only when nothing large gets through any more. Fields that
   * are stored when they are left are left now, and who stores something in several steps still gets the answers.
   */
  function end(): void {
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    dispatchEvent(new Event('beforeunload', { cancelable: true }))
    const isYoung = ({ askedAt }: { askedAt: number }) => performance.now() - askedAt < LAST_ANSWER_MS
    const look = () => ([...questions.values()].some(isYoung) ? setTimeout(look, 5) : say(['ended']))
    setTimeout(look)
  }

  /**
   * Clicks and keys do nothing while a dialog is open. The browser could keep them from the page, but the page would then not
   * hear that its window comes to the front, and the dialog would lie behind it for good.
   */
  function wait(on: boolean): void {
    // Frames of other pages take none either, and nothing scrolls.
    document.documentElement.style.pointerEvents = on ? 'none' : ''
    const change = on ? addEventListener : removeEventListener
    for (const event of USER_EVENTS.split(' ')) change(event, swallow, { capture: true, passive: false })
  }

  function swallow(event: Event): void {
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event instanceof DragEvent && event.dataTransfer) event.dataTransfer.dropEffect = 'none'
  }

  /** No event tells of a moved window, so its place is looked at now and then. */
  function watchWindow(): void {
    let last = ''
    let next: ReturnType<typeof setTimeout>
    const look = () => {
      clearTimeout(next)
      next = setTimeout(look, document.hasFocus() ? LOOK_MS : UNFOCUSED_LOOK_MS)
      const place = [screenX, screenY, outerWidth, outerHeight, document.visibilityState].join()
      const state = { focused: document.hasFocus(), place, scale: devicePixelRatio }
      const now = Object.values(state).join()
      if (now !== last) say(['state', state])
      last = now
    }
    for (const event of ['focus', 'resize']) addEventListener(event, () => setTimeout(look))
    addEventListener('blur', () => {
      clearTimeout(next)
      next = setTimeout(look, ROUND_MS)
    })
    document.addEventListener('visibilitychange', look)
    look()
  }

  /**
   * The main process decides about new windows, and at once: a window that opens and vanishes again would
   * flicker. Only a request that blocks lets `window.open` answer as it always does.
   */
  function guardNewWindows(): void {
    const open = window.open.bind(window)
    const isAllowed = (url: string, isDialog = false) => {
      const request = new XMLHttpRequest()
      const query = new URLSearchParams({ url, ...(isDialog && { dialog: '' }) })
      request.open('POST', `${identity.guarded}/open?${query}`, false)
      request.send()
      return request.responseText === 'allow'
    }
    /** The browser would put it into a corner of the screen. */
    const centre = (features = '') => {
      const [, width, height] = /^(?!.*\bleft=).*\bwidth=(\d+).*\bheight=(\d+)/.exec(features) ?? []
      if (!width || !height) return features
      const left = Math.round(screenX + (outerWidth - Number(width)) / 2)
      const top = Math.round(screenY + (outerHeight - Number(height)) / 2)
      return `${features},left=${left},top=${top}`
    }
    window.open = (url = '', target, features) => {
      const full = new URL(url || 'about:blank', document.baseURI).href
      return isAllowed(full, Boolean(features)) ? open(full, target, centre(features)) : null
    }
    const onClick = (event: MouseEvent) => {
      const path = event.composedPath()
      const link = path.find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement)
      if (event.defaultPrevented || !link?.href || link.hasAttribute('download')) return
      const target = link.target || document.querySelector('base')?.target || '_self'
      const opensWindow =
        !['_self', '_top', '_parent'].includes(target) ||
        event.button === 1 ||
        event.ctrlKey ||
        event.metaKey ||
        event.shiftKey
      if (opensWindow && event.button < 2 && !isAllowed(link.href)) event.preventDefault()
    }
    addEventListener('click', onClick)
    addEventListener('auxclick', onClick)
  }

  /** Addresses that are no pages would bring up the browser's own question; the main process decides instead. */
  function guardLinks(): void {
    navigation.addEventListener('navigate', (event) => {
      const { url } = event.destination
      if (/^(https?|about|blob|data|javascript):/.test(url) || !event.cancelable) return
      event.preventDefault()
      say(['leave', url])
    })
  }

  connect()
  watchWindow()
  guardNewWindows()
  guardLinks()

  return {
    platform: identity.platform,
    environment: identity.environment,
    invoke,
    send: (channel, ...args) => say(['tell', channel, args]),
    on(channel, listener) {
      const entry = { listener }
      const entries = listeners.get(channel) ?? new Set()
      listeners.set(channel, entries.add(entry))
      return () => entries.delete(entry)
    },
    fileAddress: (fileUrl) => `${identity.guarded}/file${fileUrl.replace(/^file:\/\//, '')}`,
    bytesAddress: (route) => `${identity.guarded}/bytes/${route}`,
    async pathOf(file) {
      // The browser tells the path only of an object it can point at, so the file gets a name for a moment.
      const name = `file-${documentId}-${++files}`
      Object.defineProperty(window, name, { value: file, configurable: true })
      try {
        return await invoke<string>('runtime:path-of-file', name)
      } finally {
        Reflect.deleteProperty(window, name)
      }
    },
  }
}
