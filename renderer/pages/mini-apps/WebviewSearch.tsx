import { ChevronDownIcon, ChevronUpIcon, XIcon } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { IconButton, Input, readCommandKey } from '@renderer/components/kit'
import type { Webview } from '@renderer/hooks/miniApps'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('WebviewSearch')

interface PressedKey {
  key: string
  isCommand: boolean
  shift: boolean
}

/** Finds words in the site. Its keys work wherever the focus is, in the site as well. */
export function WebviewSearch({ appId, webview }: { appId: string; webview: Webview | undefined }) {
  const { t } = useTranslation()
  const input = useRef<HTMLInputElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const [text, setText] = useState('')
  const [found, setFound] = useState<{ count: number; current: number }>()
  const webviewId = webview?.id

  const find = async (wanted: string, isBackwards = false) => {
    if (!webviewId) return
    try {
      const answer = await ipcApi.request('webview.find', { webviewId, text: wanted, isBackwards })
      setFound(wanted ? answer : undefined)
    } catch (error) {
      logger.debug('The site could not be searched', { appId, error })
    }
  }
  const openSearch = () => {
    setIsOpen(true)
    input.current?.focus()
    input.current?.select()
    if (text && !isOpen) void find(text)
  }
  const closeSearch = () => {
    setIsOpen(false)
    void find('')
  }

  /** Whether the key was one of the search. */
  const press = ({ key, isCommand, shift }: PressedKey): boolean => {
    if (isCommand && key === 'f') openSearch()
    else if (!isOpen) return false
    else if (key === 'escape') closeSearch()
    else if (key === 'enter') void find(text, shift)
    else return false
    return true
  }
  useIpcOn('webview.search_hotkey_pressed', (pressed) => {
    if (pressed.webviewId !== webviewId) return
    press({ ...pressed, isCommand: pressed.control || pressed.meta })
  })
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { ctrlKey, metaKey, shiftKey: shift, target } = event
    const key = readCommandKey(event)
    const isCommand = ctrlKey || metaKey
    if (!isCommand && target !== input.current) return
    if (press({ key, isCommand, shift })) event.preventDefault()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKey(event)
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [])
  useEffect(() => {
    if (isOpen) input.current?.focus()
  }, [isOpen])

  if (!isOpen) return null
  const isMissing = found?.count === 0
  return (
    <div
      role="search"
      className="pointer-events-auto absolute top-11 right-4 flex items-center gap-1 rounded-xl border bg-popover p-1.5 shadow-lg"
    >
      <Input
        ref={input}
        value={text}
        aria-label={t('miniApp.find.label')}
        placeholder={t('miniApp.find.label')}
        className="h-7 w-52"
        onChange={({ target }) => {
          setText(target.value)
          void find(target.value)
        }}
      />
      <span role="status" className="min-w-14 px-1 text-center text-xs text-muted-foreground">
        {found && (isMissing ? t('miniApp.find.none') : t('miniApp.find.count', found))}
      </span>
      <IconButton label={t('common.previous')} onClick={() => void find(text, true)}>
        <ChevronUpIcon aria-hidden size={16} />
      </IconButton>
      <IconButton label={t('common.next')} onClick={() => void find(text)}>
        <ChevronDownIcon aria-hidden size={16} />
      </IconButton>
      <IconButton label={t('common.close')} onClick={closeSearch}>
        <XIcon aria-hidden size={16} />
      </IconButton>
    </div>
  )
}
