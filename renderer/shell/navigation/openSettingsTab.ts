import { openRoute } from '@renderer/services/openRoute'

import { DEFAULT_SETTINGS_PATH, normalizeSettingsPath } from './settingsPath'

/** Shows a settings page in the one tab that settings have. */
export const openSettingsTab = (path = DEFAULT_SETTINGS_PATH): void => openRoute(normalizeSettingsPath(path))
