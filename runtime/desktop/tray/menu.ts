import type { TrayMenuItem } from '../../types'
import type { DBusInterface, Variant } from '../dbus/index'

const MENU = 'com.canonical.dbusmenu'
const ROOT = 0

/** The menu as desktops ask for it and draw it. Each item is known by its place, the first being 1. */
export function createMenu(first: readonly TrayMenuItem[]) {
  let items = first
  let revision = 1

  const propertiesOf = (id: number): Record<string, Variant> => {
    const item = items[id - 1]
    if (!item) return { 'children-display': ['s', 'submenu'] }
    if (!item.label) return { type: ['s', 'separator'] }
    return {
      // An underscore would mark the letter behind it as a key.
      label: ['s', item.label.replaceAll('_', '__')],
      enabled: ['b', item.isEnabled ?? true],
      ...(item.isChecked !== undefined && {
        'toggle-type': ['s', 'checkmark'],
        'toggle-state': ['i', Number(item.isChecked)],
      }),
    }
  }
  const layoutOf = (id: number): unknown[] => [id, propertiesOf(id), []]
  const act = (id: number, event: string) => {
    if (event === 'clicked') items[id - 1]?.onClick?.()
  }

  const menu: DBusInterface = {
    properties: () => ({
      Version: ['u', 3],
      Status: ['s', 'normal'],
      TextDirection: ['s', 'ltr'],
      IconThemePath: ['as', []],
    }),
    methods: {
      GetLayout(parent: number, depth: number) {
        const children = parent === ROOT && depth !== 0 ? items.map((_, index) => layoutOf(index + 1)) : []
        const variants = children.map((child) => ['(ia{sv}av)', child])
        return [
          ['u', revision],
          ['(ia{sv}av)', [parent, propertiesOf(parent), variants]],
        ]
      },
      GetGroupProperties(ids: number[]) {
        const asked = ids.length ? ids : [ROOT, ...items.map((_, index) => index + 1)]
        return [['a(ia{sv})', asked.map((id) => [id, propertiesOf(id)])]]
      },
      GetProperty: (id: number, name: string) => [['v', propertiesOf(id)[name] ?? ['s', '']]],
      Event: (id: number, event: string) => act(id, event),
      EventGroup(events: [id: number, event: string][]) {
        for (const [id, event] of events) act(id, event)
        return [['ai', []]]
      },
      AboutToShow: () => [['b', false]],
      AboutToShowGroup: () => [
        ['ai', []],
        ['ai', []],
      ],
    },
  }

  return {
    name: MENU,
    interfaces: { [MENU]: menu },
    onChanged: (_revision: number): void => {},
    set(next: readonly TrayMenuItem[]): void {
      items = next
      this.onChanged(++revision)
    },
  }
}
