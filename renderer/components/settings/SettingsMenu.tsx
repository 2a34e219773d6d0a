import { Fragment, type ReactNode, useEffect, useLayoutEffect, useRef } from 'react'

import { cn, MenuDivider, MenuItem, MenuList, Scrollbar, walkByArrows } from '@renderer/components/kit'

import {
  settingsSubmenuDividerClassName,
  settingsSubmenuItemClassName,
  settingsSubmenuItemLabelClassName,
  settingsSubmenuListClassName,
  settingsSubmenuScrollClassName,
  settingsSubmenuSectionTitleClassName,
} from './settingsClassNames'

interface SettingsMenuGroup {
  title?: string
  items: readonly { path: string; label: string; icon?: ReactNode }[]
}

interface SettingsMenuProps {
  /** For screen readers, and above the menu with `header`. */
  label: string
  header?: ReactNode
  groups: readonly SettingsMenuGroup[]
  /** The address that is open; the entry that leads there or above it is marked. */
  path: string
  onNavigate: (path: string) => void
  /** Leaves only the icons when the settings are narrow: menus within a page early, so that the main one keeps its words. */
  shrinks?: keyof typeof SHRINKING
  className?: string
}

const SHRINKING = {
  early: { menu: '@max-3xl/settings:w-14', words: '@max-3xl/settings:hidden' },
  besideList: {
    menu: '@max-3xl/settings:w-50 @max-2xl/settings:w-14 @max-2xl/settings:pt-1.5',
    words: '@max-2xl/settings:hidden',
  },
  late: {
    menu: '@max-3xl/settings:w-50 @max-xl/settings:w-14 @max-xl/settings:pt-1.5',
    words: '@max-xl/settings:hidden',
  },
}

/** The pages of the settings, or the parts of one of them. The arrow keys walk through it. */
export function SettingsMenu({
  label,
  header,
  groups,
  path,
  onNavigate,
  shrinks,
  className,
}: SettingsMenuProps) {
  const items = groups.flatMap((group) => group.items)
  const active = items.find((item) => isBelow(path, item.path))
  const shrinking = shrinks && SHRINKING[shrinks]
  const menu = useRef<HTMLElement>(null)
  const activePath = active?.path
  const findActive = () => menu.current?.querySelector<HTMLElement>('[aria-current=page]')
  useEffect(() => {
    // Links lead to pages whose entry may lie below the edge.
    if (activePath) findActive()?.scrollIntoView({ block: 'nearest' })
  }, [activePath])
  const lastPath = useRef(activePath)
  useLayoutEffect(() => {
    if (activePath === lastPath.current) return
    lastPath.current = activePath
    // Whom a link of another tab has led here would go on at the entry of before.
    const { activeElement } = document
    const isInPage = menu.current!.closest('[data-slot=page]')?.contains(activeElement)
    if (!isInPage || menu.current!.contains(activeElement)) findActive()?.focus({ preventScroll: true })
  }, [activePath])
  return (
    <nav
      ref={menu}
      aria-label={label}
      data-ui="settings.menu"
      className={cn(settingsSubmenuScrollClassName, 'isolate flex flex-col', shrinking?.menu, className)}
    >
      {header && <div className={shrinking?.words}>{header}</div>}
      <Scrollbar className="min-h-0 flex-1 [scrollbar-gutter:auto]">
        <MenuList
          className={settingsSubmenuListClassName}
          onKeyDown={(event) => walkByArrows(event, 'button')}
        >
          {groups.map((group, index) => (
            <Fragment key={group.title ?? index}>
              {index > 0 && <MenuDivider className={settingsSubmenuDividerClassName} />}
              {group.title && (
                <h3 className={cn(settingsSubmenuSectionTitleClassName, shrinking?.words)}>{group.title}</h3>
              )}
              {group.items.map((item) => (
                <MenuItem
                  key={item.path}
                  icon={item.icon}
                  label={item.label}
                  title={item.label}
                  active={item === active}
                  aria-current={item === active ? 'page' : undefined}
                  tabIndex={item === (active ?? items[0]) ? 0 : -1}
                  className={settingsSubmenuItemClassName}
                  labelClassName={cn(settingsSubmenuItemLabelClassName, shrinking?.words)}
                  onClick={() => onNavigate(item.path)}
                />
              ))}
            </Fragment>
          ))}
        </MenuList>
      </Scrollbar>
    </nav>
  )
}

const isBelow = (path: string, parent: string) => path === parent || path.startsWith(`${parent}/`)
