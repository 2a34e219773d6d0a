import type { SidebarAppId } from '@shared/data/preference'

import { type ConversationRoute, conversationRoutes } from '../navigation/conversationRoute'
import { findPage, pathOf } from '../tabs/pages'

interface SidebarApp {
  id: SidebarAppId
  /** Its page has the name and the glyph. */
  path: string
  conversationRoute?: ConversationRoute
}

/** The built-in places, in the order in which a new user finds them. */
const apps: readonly SidebarApp[] = [
  { id: 'assistants', path: '/app/chat', conversationRoute: conversationRoutes.assistants },
  { id: 'agents', path: '/app/agents', conversationRoute: conversationRoutes.agents },
  { id: 'paintings', path: '/app/paintings' },
  { id: 'translate', path: '/app/translate' },
  { id: 'mini_app', path: '/app/mini-app' },
  { id: 'knowledge', path: '/app/knowledge' },
  { id: 'files', path: '/app/files' },
  { id: 'code_tools', path: '/app/code' },
  { id: 'notes', path: '/app/notes' },
]

export const SIDEBAR_FAVORITE_ORDER: readonly SidebarAppId[] = apps.map(({ id }) => id)
/** They can't be taken out of the sidebar. */
export const REQUIRED_SIDEBAR_FAVORITES: readonly string[] = ['assistants']

export const getSidebarApp = (id: string): SidebarApp | undefined => apps.find((app) => app.id === id)
export const isSidebarAppId = (id: string): id is SidebarAppId => getSidebarApp(id) !== undefined

/** Whether a tab with this address shows the app. A mini app is a place of its own. */
export function tabBelongsToApp({ id, path }: SidebarApp, url: string): boolean {
  const own = pathOf(url)
  return own === path || (id !== 'mini_app' && own.startsWith(`${path}/`))
}

/** The app's page; absent while it isn't built. */
export const pageOfApp = (id: string) => {
  const app = getSidebarApp(id)
  return app && findPage(app.path)
}
