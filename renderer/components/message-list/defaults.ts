import { DefaultPreferences } from '@shared/data/preference'

import type { MessageMenuConfig, MessageMenuExportOptions, MessageRenderConfig } from './types'

const preferences = DefaultPreferences.default

/** For messages that stand outside a list. */
export const defaultMessageRenderConfig: MessageRenderConfig = {
  userName: preferences['app.user.name'],
  narrowMode: preferences['chat.narrow_mode'],
  messageStyle: preferences['chat.message.style'],
  messageFont: preferences['chat.message.font'],
  fontSize: preferences['chat.message.font_size'],
  renderInputMessageAsMarkdown: preferences['chat.message.render_as_markdown'],
  codeFancyBlock: preferences['chat.code.fancy_block'],
  thoughtAutoCollapse: preferences['chat.message.thought.auto_collapse'],
  collapseCompletedToolHistory: true,
  mathEnableSingleDollar: preferences['chat.message.math.single_dollar'],
  showMessageOutline: preferences['chat.message.show_outline'],
  showEstimatedTokens: preferences['chat.input.show_estimated_tokens'],
  multiModelMessageStyle: preferences['chat.message.multi_model.style'],
  multiModelGridColumns: preferences['chat.message.multi_model.grid_columns'],
  multiModelGridPopoverTrigger: preferences['chat.message.multi_model.grid_popover_trigger'],
}

export const defaultMessageMenuExportOptions: MessageMenuExportOptions = {
  image: true,
  markdown: true,
  markdown_reason: true,
  docx: true,
  notes: true,
  notion: true,
  yuque: true,
  obsidian: true,
  joplin: true,
  siyuan: true,
  knowledge: true,
}

export const defaultMessageMenuConfig: MessageMenuConfig = {
  confirmDeleteMessage: preferences['chat.message.confirm_delete'],
  enableDeveloperMode: preferences['app.developer_mode.enabled'],
  exportMenuOptions: defaultMessageMenuExportOptions,
}
