import { z } from 'zod'

import { defineRoute, nothing } from './define'

const nativeThemeSchema = z.enum(['light', 'dark'])
export type NativeThemeName = z.infer<typeof nativeThemeSchema>

/** An installed editor that opens files through a URL scheme: "<protocol>file/…". */
const externalAppSchema = z.object({
  id: z.enum(['vscode', 'cursor', 'zed']),
  name: z.string(),
  protocol: z.string(),
  path: z.string(),
})
export type ExternalApp = z.infer<typeof externalAppSchema>

export const systemRoutes = {
  'system.get_native_theme': defineRoute({ input: nothing, output: nativeThemeSchema }),
  /** Opens or closes the developer tools of the calling window. */
  'system.toggle_dev_tools': defineRoute({ input: nothing, output: nothing }),
  /**
   * Pastes into the calling window as if the user had pressed the keys, because pages can't get files from the
   * clipboard.
   */
  'system.paste': defineRoute({ input: nothing, output: nothing }),
  /** Opens a local file or folder with its default program. */
  'system.shell.open_path': defineRoute({ input: z.string().min(1), output: nothing }),
  /** Opens an address in the system's browser or mail program. */
  'system.shell.open_website': defineRoute({ input: z.string().min(1), output: nothing }),
  /** Country of the IP address as a code of two letters; null when unknown. */
  'system.get_ip_country': defineRoute({ input: nothing, output: z.string().nullable() }),
  'system.detect_external_apps': defineRoute({ input: nothing, output: z.array(externalAppSchema) }),
}

export interface SystemEvents {
  'system.native_theme_updated': NativeThemeName
}
