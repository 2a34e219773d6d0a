import { DefaultPreferences } from '@shared/data/preference'
import { useCallback, useMemo } from 'react'

import { useMultiplePreferences, type Values } from '@renderer/hooks/usePreference'

// ---- looks ----------------------------------------------------------------------------------------------

const LOOKS = {
  userName: 'app.user.name',
  narrowMode: 'chat.narrow_mode',
  messageStyle: 'chat.message.style',
  messageFont: 'chat.message.font',
  fontSize: 'chat.message.font_size',
  renderInputMessageAsMarkdown: 'chat.message.render_as_markdown',
  codeFancyBlock: 'chat.code.fancy_block',
  thoughtAutoCollapse: 'chat.message.thought.auto_collapse',
  mathEnableSingleDollar: 'chat.message.math.single_dollar',
  showMessageOutline: 'chat.message.show_outline',
  showEstimatedTokens: 'chat.input.show_estimated_tokens',
  multiModelMessageStyle: 'chat.message.multi_model.style',
  multiModelGridColumns: 'chat.message.multi_model.grid_columns',
  multiModelGridPopoverTrigger: 'chat.message.multi_model.grid_popover_trigger',
} as const

/** How messages look. */
export type MessageRenderConfig = Values<typeof LOOKS> & { collapseCompletedToolHistory: boolean }

const toRenderConfig = (values: Values<typeof LOOKS>): MessageRenderConfig => ({
  ...values,
  collapseCompletedToolHistory: true,
})

/** For messages that stand outside a list. */
export const defaultMessageRenderConfig = toRenderConfig(readDefaults(LOOKS))

/** How the user wants messages to look. */
export function useMessageListRenderConfig() {
  const [values, setValues] = useMultiplePreferences(LOOKS)
  const renderConfig = useMemo(() => toRenderConfig(values), [values])
  /** Stores how answers of several models stand beside each other; the rest belongs to the settings. */
  const updateRenderConfig = useCallback(
    ({ multiModelGridColumns, multiModelGridPopoverTrigger }: Partial<MessageRenderConfig>) =>
      setValues({
        ...(typeof multiModelGridColumns === 'number' && { multiModelGridColumns }),
        ...(multiModelGridPopoverTrigger && { multiModelGridPopoverTrigger }),
      }),
    [setValues],
  )
  return { renderConfig, updateRenderConfig }
}

// ---- menus ----------------------------------------------------------------------------------------------

const MENUS = {
  confirmDeleteMessage: 'chat.message.confirm_delete',
  enableDeveloperMode: 'app.developer_mode.enabled',
} as const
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

const toMenuConfig = (
  options: Values<typeof MENUS>,
  exports: Values<typeof MESSAGE_EXPORT_MENU_PREFERENCE_KEYS>,
) => ({ ...options, exportMenuOptions: { ...exports, notes: true, knowledge: true } })

/** What the menus of messages offer. */
export type MessageMenuConfig = ReturnType<typeof toMenuConfig>

export const defaultMessageMenuConfig = toMenuConfig(
  readDefaults(MENUS),
  readDefaults(MESSAGE_EXPORT_MENU_PREFERENCE_KEYS),
)

export function useMessageMenuConfig(): MessageMenuConfig {
  const [options] = useMultiplePreferences(MENUS)
  const [exports] = useMultiplePreferences(MESSAGE_EXPORT_MENU_PREFERENCE_KEYS)
  return useMemo(() => toMenuConfig(options, exports), [options, exports])
}

function readDefaults<Keys extends Readonly<Record<string, keyof typeof DefaultPreferences.default>>>(
  keys: Keys,
): Values<Keys> {
  const values = Object.entries(keys).map(([name, key]) => [name, DefaultPreferences.default[key]])
  return Object.fromEntries(values) as Values<Keys>
}
