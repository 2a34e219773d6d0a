import { lazyRouteComponent } from '@tanstack/react-router'
import {
  BookOpenIcon,
  FileIcon,
  FolderIcon,
  LanguagesIcon,
  LayoutGridIcon,
  MessageSquareIcon,
  NotebookTextIcon,
  PaletteIcon,
  MousePointerClickIcon,
  SettingsIcon,
  SquareTerminalIcon,
} from 'lucide-react'

import { settingsPages } from '@renderer/pages/settings/settingsPages'
import { definePages } from '@renderer/shell/tabs/pages'

/** Every page of the application. Sidebar, launchpad, tabs and search offer what stands here. */
export const pages = definePages([
  {
    path: '/app/chat',
    titleKey: 'agent.session.group.conversation',
    icon: MessageSquareIcon,
    isRepeatable: true,
    isPageTitled: true,
    page: lazyRouteComponent(() => import('@renderer/pages/chat/ChatPage'), 'ChatPage'),
  },
  {
    path: '/app/agents',
    titleKey: 'title.work',
    icon: MousePointerClickIcon,
    isRepeatable: true,
    isPageTitled: true,
    page: lazyRouteComponent(() => import('@renderer/pages/agents/AgentPage'), 'AgentPage'),
  },
  {
    path: '/app/launchpad',
    titleKey: 'title.launchpad',
    icon: LayoutGridIcon,
    page: lazyRouteComponent(() => import('@renderer/shell/launchpad/LaunchpadPage'), 'LaunchpadPage'),
  },
  {
    path: '/app/paintings',
    titleKey: 'title.paintings',
    icon: PaletteIcon,
    page: lazyRouteComponent(() => import('@renderer/pages/paintings/PaintingsPage'), 'PaintingsPage'),
  },
  {
    path: '/app/translate',
    titleKey: 'title.translate',
    icon: LanguagesIcon,
    page: lazyRouteComponent(() => import('@renderer/pages/translate/TranslatePage'), 'TranslatePage'),
  },
  {
    path: '/app/mini-app',
    titleKey: 'title.apps',
    icon: LayoutGridIcon,
    isRepeatable: true,
    isPageTitled: true,
    page: lazyRouteComponent(() => import('@renderer/pages/mini-apps/MiniAppsPage'), 'MiniAppsPage'),
  },
  {
    path: '/app/knowledge',
    titleKey: 'title.knowledge',
    icon: BookOpenIcon,
    page: lazyRouteComponent(() => import('@renderer/pages/knowledge/KnowledgePage'), 'KnowledgePage'),
  },
  {
    path: '/app/notes',
    titleKey: 'title.notes',
    icon: NotebookTextIcon,
    isPageTitled: true,
    page: lazyRouteComponent(() => import('@renderer/pages/notes/NotesPage'), 'NotesPage'),
  },
  {
    path: '/app/code',
    titleKey: 'title.code',
    icon: SquareTerminalIcon,
    page: lazyRouteComponent(() => import('@renderer/pages/coding-tools/CodePage'), 'CodePage'),
  },
  {
    path: '/app/files',
    titleKey: 'title.files',
    icon: FolderIcon,
    page: lazyRouteComponent(() => import('@renderer/pages/files/FilesPage'), 'FilesPage'),
  },
  {
    path: '/app/file-preview',
    titleKey: 'common.preview',
    icon: FileIcon,
    isRepeatable: true,
    isPageTitled: true,
    isOnlyOpenedByOthers: true,
    page: lazyRouteComponent(
      () => import('@renderer/pages/file-preview/FilePreviewPage'),
      'FilePreviewRoute',
    ),
  },
  {
    path: '/settings',
    titleKey: 'title.settings',
    icon: SettingsIcon,
    places: settingsPages,
    page: lazyRouteComponent(() => import('@renderer/pages/settings/SettingsPage'), 'SettingsPage'),
  },
])
