import { useEffect, useEffectEvent, useRef } from 'react'

import { isDialogOpen, isMac, readCommandKey, say } from '@renderer/components/kit'

import { LAUNCHPAD_ROUTE_PATH } from '../tabs/tabList'
import { useTabs } from '../tabs/TabsProvider'

/** The keys that tabs have in every browser. Left to the browser, the one for closing would end the program. */
export function useTabKeys(): void {
  const { tabs, activeTabId, setActiveTab, closeTab, openTab } = useTabs()
  const isByKey = useRef(false)
  const sayTab = useEffectEvent(() => {
    // Where the keyboard goes on within the page, nobody names that. A page that takes it itself is named by it.
    const isNamed = document.activeElement?.matches('[data-slot=page-start]')
    if (isByKey.current && !isNamed) say(tabs.find(({ id }) => id === activeTabId)?.title ?? '')
    isByKey.current = false
  })
  // Once the page has taken it.
  useEffect(() => queueMicrotask(sayTab), [activeTabId])
  const handle = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented) return
    const { key, ctrlKey, metaKey, shiftKey, altKey } = event
    const place = tabs.findIndex(({ id }) => id === activeTabId)
    // Still kept from the browser.
    const isHeldUp = isDialogOpen('window')
    const hasCommandKey = (isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey) && !altKey
    if (key === 'Tab' && ctrlKey) {
      if (!isHeldUp) setActiveTab(tabs.at((place + (shiftKey ? -1 : 1)) % tabs.length)!.id)
    } else if (hasCommandKey && !shiftKey && readCommandKey(event) === 'w') {
      if (!isHeldUp) closeTab(activeTabId)
    } else if (hasCommandKey && !shiftKey && readCommandKey(event) === 't') {
      if (!isHeldUp) openTab(LAUNCHPAD_ROUTE_PATH)
    } else return
    isByKey.current = !isHeldUp
    event.preventDefault()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handle(event)
    // Behind the listener of the commands, since keys that the user has chosen come first.
    const timer = setTimeout(() => window.addEventListener('keydown', listener))
    // Fields that keep all keys to themselves would leave this one to the browser.
    const keepWindow = (event: KeyboardEvent) => {
      const isClosing = readCommandKey(event) === 'w' && (isMac ? event.metaKey : event.ctrlKey)
      if (isClosing && event.cancelBubble) event.preventDefault()
    }
    const root = document.getElementById('root')
    root?.addEventListener('keydown', keepWindow)
    return () => {
      root?.removeEventListener('keydown', keepWindow)
      clearTimeout(timer)
      window.removeEventListener('keydown', listener)
    }
  }, [])
}
