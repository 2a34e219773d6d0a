import { useMemo } from 'react'

import { useMultiplePreferences } from '@renderer/hooks/usePreference'

import { defaultMessageMenuExportOptions } from '../defaults'
import type { MessageMenuConfig } from '../types'

const MESSAGE_EXPORT_MENU_PREFERENCE_KEYS = {
  image: 'data.export.menu.image',
  markdown: 'data.export.menu.markdown',
  markdown_reason: 'data.export.menu.markdown_reason',
  docx: 'data.export.menu.docx',
  notion: 'data.export.menu.notion',
  yuque: 'data.export.menu.yuque',
  obsidian: 'data.export.menu.obsidian',
  joplin: 'data.export.menu.joplin',
  siyuan: 'data.export.menu.siyuan',
} as const
const KEYS = {
  confirmDeleteMessage: 'chat.message.confirm_delete',
  enableDeveloperMode: 'app.developer_mode.enabled',
} as const

/** What the menus of messages offer. */
export function useMessageMenuConfig(): MessageMenuConfig {
  const [options] = useMultiplePreferences(KEYS)
  const [exports] = useMultiplePreferences(MESSAGE_EXPORT_MENU_PREFERENCE_KEYS)
  return useMemo(
    () => ({ ...options, exportMenuOptions: { ...defaultMessageMenuExportOptions, ...exports } }),
    [options, exports],
  )
}
