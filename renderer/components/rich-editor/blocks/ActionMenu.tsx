import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'

import { useLatest } from '@renderer/hooks/useLatest'

import { MenuItem, MenuList } from '../../kit'

export interface ActionMenuItem {
  key: string
  label: string
  icon?: ReactNode
  danger?: boolean
  onClick: () => void
}

interface ActionMenuProps {
  show: boolean
  /** In pixels of the window. */
  position: { x: number; y: number }
  items: readonly ActionMenuItem[]
  onClose: () => void
  minWidth?: number
}

/** So far from the edges of the window. */
const EDGE = 8

/** A menu at any point of the window, and wholly within it. */
export const ActionMenu = (props: ActionMenuProps) =>
  props.show ? createPortal(<OpenMenu {...props} />, document.body) : null

function OpenMenu({ position, items, onClose, minWidth = 168 }: ActionMenuProps) {
  const menu = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const { style, offsetWidth, offsetHeight } = menu.current!
    const { clientWidth, clientHeight } = document.documentElement
    style.left = `${Math.max(EDGE, Math.min(position.x, clientWidth - offsetWidth - EDGE))}px`
    style.top = `${Math.max(EDGE, Math.min(position.y, clientHeight - offsetHeight - EDGE))}px`
  }, [position])
  const latestOnClose = useLatest(onClose)
  useEffect(() => {
    const closing = new AbortController()
    const { signal } = closing
    const close = () => latestOnClose.current()
    const press = ({ target }: Event) => !menu.current?.contains(target as Node) && close()
    document.addEventListener('mousedown', press, { capture: true, signal })
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && close(), { signal })
    return () => closing.abort()
  }, [latestOnClose])

  const choose = (key: string) => {
    items.find((item) => item.key === key)?.onClick()
    onClose()
  }
  return (
    <div
      ref={menu}
      data-ui="ui.action-menu"
      className="fixed z-[2000] rounded-lg border border-border bg-popover p-1 shadow-lg"
      style={{ minWidth }}
    >
      <MenuList>
        {items.map(({ key, label, icon, danger }) => (
          <MenuItem
            key={key}
            icon={icon}
            label={label}
            className={danger ? 'text-destructive-text' : undefined}
            onClick={() => choose(key)}
          />
        ))}
      </MenuList>
    </div>
  )
}
