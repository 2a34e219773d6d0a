import { useCallback, useMemo } from 'react'

import { useMultiplePreferences } from '@renderer/hooks/usePreference'

import type { MessageRenderConfig } from '../types'

const KEYS = {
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

/** How the user wants messages to look. */
export function useMessageListRenderConfig() {
  const [values, setValues] = useMultiplePreferences(KEYS)
  const renderConfig = useMemo<MessageRenderConfig>(
    () => ({ ...values, collapseCompletedToolHistory: true }),
    [values],
  )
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
