import type { MiniApp } from '@shared/data/miniApp'
import type { SidebarAppId, SidebarFavorite } from '@shared/data/preference'
import type { TFunction } from 'i18next'
import type { ReactNode } from 'react'

import type { CommandMenuExtraItem } from '@renderer/command'

import { MiniAppIcon, type MiniAppSize } from './badges'
import { getSidebarFavoriteKey } from './favorites'
import { isSidebarAppId, pageOfApp } from './sidebarApps'

/** What the sidebar draws for one favourite. */
export interface SidebarEntry {
  key: string
  label: string
  renderIcon: (size: number, miniAppSize: MiniAppSize) => ReactNode
  isActive: (active: SidebarActiveState) => boolean
  /** With `inNewTab` beside what is open already. */
  onOpen: (inNewTab?: boolean) => void
  contextMenuItems: readonly CommandMenuExtraItem[]
}

export interface SidebarActiveState {
  /** The app that the active tab belongs to. */
  activeItem: SidebarAppId | undefined
  activeTabId: string
}

export interface SidebarEntryContext {
  t: TFunction
  openApp: (id: SidebarAppId, inNewTab?: boolean) => void
  isRequiredApp: (id: SidebarAppId) => boolean
  removeApp: (id: SidebarAppId) => void
  installedMiniApps: ReadonlyMap<string, MiniApp>
  openMiniApp: (id: string) => void
  removeMiniApp: (id: string) => void
}

interface EntryVariant {
  /** Nothing for what can't be opened here. */
  resolve: (item: SidebarFavorite, context: SidebarEntryContext) => SidebarEntry | undefined
}

const appVariant: EntryVariant = {
  resolve(item, { t, openApp, isRequiredApp, removeApp }) {
    const { id } = item
    const page = pageOfApp(id)
    if (!isSidebarAppId(id) || !page) return undefined
    const { icon: Icon, titleKey } = page
    return {
      key: getSidebarFavoriteKey(item),
      label: t(titleKey),
      renderIcon: (size) => <Icon aria-hidden size={size} strokeWidth={1.6} />,
      isActive: ({ activeItem }) => activeItem === id,
      onOpen: (inNewTab) => openApp(id, inNewTab),
      contextMenuItems: [
        {
          type: 'item',
          id: `sidebar.remove-app.${id}`,
          label: t('launchpad.unpin_from_sidebar'),
          enabled: !isRequiredApp(id),
          onSelect: () => removeApp(id),
        },
      ],
    }
  },
}

const miniAppVariant: EntryVariant = {
  resolve(item, { t, installedMiniApps, openMiniApp, removeMiniApp }) {
    const { id } = item
    const miniApp = installedMiniApps.get(id)
    if (!miniApp) return undefined
    const title = miniApp.nameKey ? t(miniApp.nameKey) : miniApp.name
    return {
      key: getSidebarFavoriteKey(item),
      label: title,
      renderIcon: (_size, miniAppSize) => <MiniAppIcon title={title} miniApp={miniApp} size={miniAppSize} />,
      isActive: ({ activeTabId }) => activeTabId === id,
      onOpen: () => openMiniApp(id),
      contextMenuItems: [
        {
          type: 'item',
          id: `sidebar.remove-mini-app.${id}`,
          label: t('launchpad.unpin_from_sidebar'),
          onSelect: () => removeMiniApp(id),
        },
      ],
    }
  },
}

const variants: Partial<Record<string, EntryVariant>> = { app: appVariant, mini_app: miniAppVariant }

export const resolveEntry = (item: SidebarFavorite, context: SidebarEntryContext): SidebarEntry | undefined =>
  variants[item.type]?.resolve(item, context)
