import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'

const TEXT_FIELDS = 'input, textarea, [contenteditable]:not([contenteditable="false"])'

const isTextField = ([target]: EventTarget[]): boolean =>
  target instanceof Element && target.closest(TEXT_FIELDS) !== null

/**
 * The right-click menu where no component has one of its own: for selected text ours, for the rest none. Text fields
 * keep the browser's, which alone knows the suggestions for a misspelled word.
 */
export function EditMenu() {
  const { t } = useTranslation()
  const [place, setPlace] = useState<{ left: number; top: number }>()
  useEffect(() => {
    const protectFields = (event: Event) => {
      if (isTextField(event.composedPath())) event.stopImmediatePropagation()
    }
    const open = (event: MouseEvent) => {
      if (event.defaultPrevented) return
      event.preventDefault()
      if (getSelection()?.toString().trim()) setPlace({ left: event.clientX, top: event.clientY })
    }
    addEventListener('contextmenu', protectFields, { capture: true })
    addEventListener('contextmenu', open)
    return () => {
      removeEventListener('contextmenu', protectFields, { capture: true })
      removeEventListener('contextmenu', open)
    }
  }, [])

  if (!place) return null
  return (
    <DropdownMenu open onOpenChange={() => setPlace(undefined)}>
      <DropdownMenuTrigger asChild>
        <span className="fixed size-0" style={place} />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        <DropdownMenuItem onSelect={() => document.execCommand('copy')}>{t('common.copy')}</DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={() => void ipcApi.request('system.toggle_dev_tools')}>
          {t('common.inspect')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
