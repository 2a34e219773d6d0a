import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import { usePreference } from '@renderer/hooks/usePreference'
import { ipcApi } from '@renderer/services/ipcApi'

const TEXT_FIELDS =
  'input:not([type=checkbox], [type=radio], [type=range], [type=color], [type=file]), textarea, [contenteditable]:not([contenteditable="false"])'

const textFieldOf = ([target]: EventTarget[]): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(TEXT_FIELDS) : null

/** A picture of a note is selected without any text. */
function holdsSomething(selection: Selection | null): boolean {
  if (!selection?.rangeCount) return false
  return /\S/.test(selection.toString()) || !!selection.getRangeAt(0).cloneContents().querySelector('img')
}

interface Menu {
  place: { left: number; top: number }
  /** Where the text is written; absent: it can only be read. */
  field?: HTMLElement
  hasSelection: boolean
}

/**
 * The right-click menu where no component has one of its own: for text fields, for selected text, and for the rest none.
 * Where spelling is checked, fields keep the browser's, which alone knows the suggestions for a misspelled word.
 */
export function EditMenu() {
  const { t } = useTranslation()
  const [checksSpelling] = usePreference('app.spell_check.enabled')
  const isSpelled = useLatest(checksSpelling)
  const [menu, setMenu] = useState<Menu>()
  /** Its focus is in the menu, and comes back. Fields that are done when they are left must not hear of it. */
  const waiting = useRef<HTMLElement>(undefined)
  useEffect(() => {
    const read = ({ clientX: left, clientY: top }: MouseEvent) => ({
      place: { left, top },
      hasSelection: holdsSomething(getSelection()),
    })
    const openForField = (event: MouseEvent) => {
      const field = textFieldOf(event.composedPath())
      if (!field) return
      event.stopImmediatePropagation()
      if (isSpelled.current && field.spellcheck) return
      event.preventDefault()
      waiting.current = field
      setMenu({ ...read(event), field })
    }
    const open = (event: MouseEvent) => {
      if (event.defaultPrevented) return
      event.preventDefault()
      const next = read(event)
      if (next.hasSelection) setMenu(next)
    }
    const keepFromField = (event: Event) => {
      if (event.target === waiting.current) event.stopImmediatePropagation()
    }
    const ending = new AbortController()
    const [first, last] = [{ capture: true, signal: ending.signal }, { signal: ending.signal }]
    addEventListener('contextmenu', openForField, first)
    addEventListener('contextmenu', open, last)
    for (const name of ['blur', 'focusout', 'focus', 'focusin']) addEventListener(name, keepFromField, first)
    return () => ending.abort()
  }, [isSpelled])

  /** Done when the menu is gone, and the focus is back in the field. */
  const chosen = useRef<() => void>(undefined)
  if (!menu) return null
  const { place, field, hasSelection } = menu
  const canWrite = field?.matches(':read-write') ?? false
  const choose = (action: () => void) => () => void (chosen.current = action)
  return (
    <DropdownMenu open onOpenChange={() => setMenu(undefined)}>
      <DropdownMenuTrigger asChild>
        <span className="fixed size-0" style={place} />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="start"
        onCloseAutoFocus={(event) => {
          event.preventDefault()
          field?.focus({ preventScroll: true })
          waiting.current = undefined
          chosen.current?.()
          chosen.current = undefined
        }}
      >
        {canWrite && (
          <DropdownMenuItem disabled={!hasSelection} onSelect={choose(() => document.execCommand('cut'))}>
            {t('common.cut')}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem disabled={!hasSelection} onSelect={choose(() => document.execCommand('copy'))}>
          {t('common.copy')}
        </DropdownMenuItem>
        {canWrite && (
          <DropdownMenuItem onSelect={choose(() => void ipcApi.request('system.paste'))}>
            {t('common.paste')}
          </DropdownMenuItem>
        )}
        <DropdownMenuSeparator />
        {field ? (
          <DropdownMenuItem onSelect={choose(() => document.execCommand('selectAll'))}>
            {t('files.select_all')}
          </DropdownMenuItem>
        ) : (
          <DropdownMenuItem onSelect={choose(() => void ipcApi.request('system.toggle_dev_tools'))}>
            {t('common.inspect')}
          </DropdownMenuItem>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
