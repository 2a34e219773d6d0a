/**
 * Pages that links from outside and tools of a model may open in the main window. A page that shows whatever its
 * address names, such as a local file, must not be listed.
 */
const NAVIGABLE_ROUTES = [
  '/app/agents',
  '/app/chat',
  '/app/code',
  '/app/files',
  '/app/knowledge',
  '/app/launchpad',
  '/app/mini-app',
  '/app/mini-app/:appId',
  '/app/notes',
  '/app/paintings',
  '/app/translate',
  '/settings',
  '/settings/about',
  '/settings/api-gateway',
  '/settings/appearance',
  '/settings/channels',
  '/settings/chat',
  '/settings/data',
  '/settings/dependencies',
  '/settings/file-processing',
  '/settings/local-models',
  '/settings/mcp',
  '/settings/mcp/:page',
  '/settings/mcp/settings/:serverId',
  '/settings/notes',
  '/settings/notifications',
  '/settings/prompts',
  '/settings/provider',
  '/settings/quick-assistant',
  '/settings/scheduled-tasks',
  '/settings/scheduled-tasks/:taskId',
  '/settings/selection-assistant',
  '/settings/shortcut',
  '/settings/skills',
  '/settings/system',
  '/settings/usage',
  '/settings/websearch',
]

const patterns = NAVIGABLE_ROUTES.map((route) => new RegExp(`^${route.replaceAll(/:\w+/g, '[^/]+')}$`))

/** `path` must not contain a query. */
export const isNavigableRoute = (path: string): boolean => patterns.some((pattern) => pattern.test(path))
