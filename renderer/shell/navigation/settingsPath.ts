export const DEFAULT_SETTINGS_PATH = '/settings/provider'

export const isSettingsPath = (value: string): boolean => /^\/settings(?:$|[/?])/.test(value)

export const normalizeSettingsPath = (value: string): string =>
  isSettingsPath(value) ? value : DEFAULT_SETTINGS_PATH
