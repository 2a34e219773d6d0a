import { lazyRouteComponent } from '@tanstack/react-router'
import {
  BellIcon,
  BoxesIcon,
  CalendarClockIcon,
  ChartColumnIcon,
  CloudIcon,
  CommandIcon,
  DatabaseIcon,
  GlobeIcon,
  InfoIcon,
  type LucideIcon,
  MessageCircleIcon,
  MessageSquareTextIcon,
  MessagesSquareIcon,
  NotebookTextIcon,
  PackageIcon,
  PaletteIcon,
  PlugIcon,
  ScanTextIcon,
  Settings2Icon,
  TextSelectIcon,
  ToolCaseIcon,
  WaypointsIcon,
  ZapIcon,
} from 'lucide-react'
import type { ComponentType } from 'react'

/** The groups of the settings menu, in their order. */
export const settingsGroups = ['application', 'models', 'assistants'] as const
type SettingsGroup = (typeof settingsGroups)[number]

interface SettingsPageRow {
  /** Every address below it belongs to the page, too. */
  path: `/settings/${string}`
  titleKey: string
  icon: LucideIcon
  group: SettingsGroup
  /** Has a list of its own with names in it, so that the menu leaves it the room sooner. */
  hasList?: true
  /** Loads when the page is first shown. */
  page: ComponentType
}

/** Every settings page, in the order of the menu. */
export const settingsPages: readonly SettingsPageRow[] = [
  {
    path: '/settings/provider',
    titleKey: 'settings.menu.provider',
    icon: CloudIcon,
    group: 'models',
    hasList: true,
    page: lazyRouteComponent(() => import('./provider/ProviderSettingsPage'), 'ProviderSettingsPage'),
  },
  {
    path: '/settings/mcp',
    titleKey: 'settings.menu.mcp',
    icon: PlugIcon,
    group: 'models',
    page: lazyRouteComponent(() => import('./mcp/McpSettings'), 'McpSettings'),
  },
  {
    path: '/settings/websearch',
    titleKey: 'settings.menu.websearch',
    icon: GlobeIcon,
    group: 'models',
    page: lazyRouteComponent(() => import('./web-search/WebSearchSettings'), 'WebSearchSettings'),
  },
  {
    path: '/settings/file-processing',
    titleKey: 'settings.menu.file_processing',
    icon: ScanTextIcon,
    group: 'models',
    page: lazyRouteComponent(
      () => import('./file-processing/DocumentProcessingSettings'),
      'DocumentProcessingSettings',
    ),
  },
  {
    path: '/settings/local-models',
    titleKey: 'settings.menu.local_models',
    icon: BoxesIcon,
    group: 'models',
    page: lazyRouteComponent(() => import('./local-models/LocalModelsSettings'), 'LocalModelsSettings'),
  },
  {
    path: '/settings/chat',
    titleKey: 'settings.menu.chat',
    icon: MessageCircleIcon,
    group: 'assistants',
    page: lazyRouteComponent(() => import('./chat/ChatSettings'), 'ChatSettings'),
  },
  {
    path: '/settings/prompts',
    titleKey: 'settings.prompts.title',
    icon: MessageSquareTextIcon,
    group: 'assistants',
    page: lazyRouteComponent(() => import('./prompts/PromptSettings'), 'PromptSettings'),
  },
  {
    path: '/settings/skills',
    titleKey: 'settings.skills.title',
    icon: ToolCaseIcon,
    group: 'assistants',
    page: lazyRouteComponent(() => import('./skills/SkillsSettings'), 'SkillsSettings'),
  },
  {
    path: '/settings/notes',
    titleKey: 'title.notes',
    icon: NotebookTextIcon,
    group: 'assistants',
    page: lazyRouteComponent(() => import('./notes/NotesSettings'), 'NotesSettings'),
  },
  {
    path: '/settings/scheduled-tasks',
    titleKey: 'settings.menu.scheduled_tasks',
    icon: CalendarClockIcon,
    group: 'assistants',
    page: lazyRouteComponent(() => import('./tasks/TaskSettings'), 'TaskSettings'),
  },
  {
    path: '/settings/channels',
    titleKey: 'settings.menu.channels',
    icon: MessagesSquareIcon,
    group: 'assistants',
    page: lazyRouteComponent(() => import('./channels/ChannelsSettings'), 'ChannelsSettings'),
  },
  {
    path: '/settings/quick-assistant',
    titleKey: 'settings.menu.quick_assistant',
    icon: ZapIcon,
    group: 'assistants',
    page: lazyRouteComponent(
      () => import('./quick-assistant/QuickAssistantSettings'),
      'QuickAssistantSettings',
    ),
  },
  {
    path: '/settings/selection-assistant',
    titleKey: 'settings.menu.selection_assistant',
    icon: TextSelectIcon,
    group: 'assistants',
    page: lazyRouteComponent(
      () => import('./selection/SelectionAssistantSettings'),
      'SelectionAssistantSettings',
    ),
  },
  {
    path: '/settings/api-gateway',
    titleKey: 'settings.menu.api_gateway',
    icon: WaypointsIcon,
    group: 'models',
    page: lazyRouteComponent(() => import('./gateway/ApiGatewaySettings'), 'ApiGatewaySettings'),
  },
  {
    path: '/settings/dependencies',
    titleKey: 'settings.menu.dependencies',
    icon: PackageIcon,
    group: 'models',
    page: lazyRouteComponent(
      () => import('./dependencies/EnvironmentDependencies'),
      'EnvironmentDependencies',
    ),
  },
  {
    path: '/settings/usage',
    titleKey: 'settings.usage.title',
    icon: ChartColumnIcon,
    group: 'models',
    page: lazyRouteComponent(() => import('./usage/UsageSettings'), 'UsageSettings'),
  },
  {
    path: '/settings/appearance',
    titleKey: 'settings.menu.appearance',
    icon: PaletteIcon,
    group: 'application',
    page: lazyRouteComponent(() => import('./appearance/AppearanceSettings'), 'AppearanceSettings'),
  },
  {
    path: '/settings/shortcut',
    titleKey: 'settings.menu.shortcut',
    icon: CommandIcon,
    group: 'application',
    page: lazyRouteComponent(() => import('./shortcut/ShortcutSettings'), 'ShortcutSettings'),
  },
  {
    path: '/settings/notifications',
    titleKey: 'settings.menu.notifications',
    icon: BellIcon,
    group: 'application',
    page: lazyRouteComponent(() => import('./notifications/NotificationSettings'), 'NotificationSettings'),
  },
  {
    path: '/settings/system',
    titleKey: 'settings.menu.system',
    icon: Settings2Icon,
    group: 'application',
    page: lazyRouteComponent(() => import('./system/SystemSettings'), 'SystemSettings'),
  },
  {
    path: '/settings/data',
    titleKey: 'settings.menu.data',
    icon: DatabaseIcon,
    group: 'application',
    page: lazyRouteComponent(() => import('./data/DataSettings'), 'DataSettings'),
  },
  {
    path: '/settings/about',
    titleKey: 'settings.menu.about',
    icon: InfoIcon,
    group: 'application',
    page: lazyRouteComponent(() => import('./about/AboutSettings'), 'AboutSettings'),
  },
]
