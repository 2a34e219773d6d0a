import { useEffect, useEffectEvent, useRef, useState } from 'react'

import { cn } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('GuestFrame')

interface GuestFrameProps {
  /** Foreign or model-written. Its scripts run, and reach nothing of ours. */
  html: string
  /** What screen readers call the frame. */
  title: string
  /** Lets the page load from the public web; else it has only what it brings with it. */
  hasNetwork?: boolean
  /** The page's own folder, for a page that is a file: pictures and styles beside it show. */
  folder?: string
  /** How high the content is, whenever that changes. */
  onHeight?: (height: number) => void
  className?: string
}

/**
 * Shows a page that isn't ours. It can't leave its frame; the links in it open outside. While new HTML loads, the
 * page before it stays.
 */
export function GuestFrame({ html, title, hasNetwork, folder, onHeight, className }: GuestFrameProps) {
  /** The page that is seen, and behind it the one that loads. */
  const [addresses, setAddresses] = useState<string[]>([])
  const box = useRef<HTMLDivElement>(null)
  const loaded = useRef('')

  useEffect(() => {
    // A tab that was hidden comes back with its pages as they were.
    const wanted = JSON.stringify([html, hasNetwork, folder])
    if (loaded.current === wanted) return
    let isCurrent = true
    const load = async () => {
      const address = await ipcApi.request('guest.add', { html, hasNetwork, folder })
      if (!isCurrent) return
      loaded.current = wanted
      setAddresses(([seen]) => (seen ? [seen, address] : [address]))
    }
    load().catch((error: unknown) => logger.error('A page could not be shown', error as Error))
    return () => void (isCurrent = false)
  }, [html, hasNetwork, folder])

  const reveal = (address: string) => setAddresses((all) => (all.at(-1) === address ? [address] : all))

  const hear = useEffectEvent(({ source, data }: MessageEvent<unknown>) => {
    const frame = box.current?.querySelector<HTMLIFrameElement>('iframe:last-of-type')
    if (!frame || frame.contentWindow !== source || !isHeight(data)) return
    reveal(frame.src)
    onHeight?.(data.value)
  })
  useEffect(() => {
    addEventListener('message', hear)
    return () => removeEventListener('message', hear)
  }, [])

  return (
    <div ref={box} className={cn('relative size-full', className)}>
      {addresses.map((address, index) => (
        <iframe
          key={address}
          src={address}
          title={title}
          sandbox="allow-scripts"
          aria-hidden={index > 0}
          className={cn('absolute inset-0 size-full border-0', index > 0 && 'opacity-0')}
          onLoad={() => reveal(address)}
        />
      ))}
    </div>
  )
}

/** The page can say anything. */
const isHeight = (data: unknown): data is { guest: 'height'; value: number } =>
  typeof data === 'object' &&
  data !== null &&
  'guest' in data &&
  data.guest === 'height' &&
  'value' in data &&
  Number.isFinite(data.value)
