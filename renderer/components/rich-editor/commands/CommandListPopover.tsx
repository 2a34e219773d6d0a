import { autoUpdate, computePosition, flip, offset, shift, size } from '@floating-ui/dom'
import type { Editor } from '@tiptap/core'
import { useId, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'

import { loggerService } from '@renderer/services/LoggerService'

import { MenuItem, MenuList, pointToRow, NoResults } from '../../kit'
import type { OpenCommandMenu } from './CommandMenu'

const logger = loggerService.withContext('RichEditor.Command')

const [MAX_HEIGHT, MAX_WIDTH, MIN_WIDTH, MARGIN] = [400, 320, 240, 8]

/** The menu of what can be inserted, at the cursor. */
export function CommandListPopover({ editor }: { editor: Editor }) {
  const { store } = editor.storage.commandMenu
  const open = useSyncExternalStore(store.subscribe, () => store.open)
  if (!open) return null
  return createPortal(<CommandList open={open} text={editor.view.dom} onMove={store.move} />, document.body)
}

interface CommandListProps {
  open: OpenCommandMenu
  /** Where it was opened. */
  text: HTMLElement
  onMove: (active: number) => void
}

function CommandList({ open, text, onMove }: CommandListProps) {
  const { t } = useTranslation()
  const id = useId()
  const list = useRef<HTMLDivElement>(null)
  const { commands, active, choose, getAnchor } = open
  const rowId = commands[active] && `${id}-${commands[active].id}`
  useLayoutEffect(() => pointToRow(text, id, rowId), [text, id, rowId])

  useLayoutEffect(() => {
    const menu = list.current!
    const reference = { getBoundingClientRect: getAnchor }
    return autoUpdate(reference, menu, () => void place(menu, reference))
  }, [getAnchor])
  useLayoutEffect(() => {
    list.current?.querySelector('[data-active=true]')?.scrollIntoView({ block: 'nearest' })
  }, [active, commands])

  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      aria-label={t('richEditor.commands')}
      data-ui="ui.command-list-popover"
      className="fixed z-[1001] w-max overflow-y-auto rounded-lg border border-border bg-popover p-1 shadow-lg"
      style={{ minWidth: MIN_WIDTH }}
      // The text keeps the focus.
      onMouseDown={(event) => event.preventDefault()}
    >
      <MenuList>
        {commands.map((command, index) => (
          <MenuItem
            key={command.id}
            id={`${id}-${command.id}`}
            role="option"
            aria-selected={index === active}
            active={index === active}
            icon={<command.icon />}
            label={command.title}
            suffix={command.description && <code>{command.description}</code>}
            onMouseMove={() => index !== active && onMove(index)}
            onClick={() => choose(command)}
          />
        ))}
      </MenuList>
      {commands.length === 0 && (
        <p className="px-2 py-1.5 text-sm text-muted-foreground">
          <NoResults />
        </p>
      )}
    </div>
  )
}

async function place(menu: HTMLElement, reference: { getBoundingClientRect: () => DOMRect }): Promise<void> {
  try {
    const { x, y, placement } = await computePosition(reference, menu, {
      strategy: 'fixed',
      placement: 'bottom-start',
      middleware: [
        offset(4),
        flip({ fallbackPlacements: ['top-start', 'bottom-end', 'top-end', 'bottom-start'], padding: MARGIN }),
        shift({ padding: MARGIN }),
        size({
          apply({ availableHeight, availableWidth }) {
            menu.style.maxHeight = `${Math.min(MAX_HEIGHT, availableHeight - 2 * MARGIN)}px`
            menu.style.maxWidth = `${Math.min(MAX_WIDTH, availableWidth - 2 * MARGIN)}px`
          },
        }),
      ],
    })
    Object.assign(menu.style, { left: `${x}px`, top: `${y}px` })
    menu.dataset.placement = placement
  } catch (error) {
    logger.error('Error positioning command list:', error as Error)
  }
}
