/**
 * Auto-generated preferences configuration
 *
 * Generated from classification.json and target-key-definitions.json in tools/data-classify/data. To change
 * it, change those and run from the repository root:
 * node tools/data-classify/scripts/generate-preferences.ts && npm run format
 *
 * A key has at least two segments, separated by dots, of lower-case letters, digits and underscores, each
 * beginning with a letter: ^[a-z][a-z0-9_]*(\.[a-z][a-z0-9_]*)+$
 * Valid: 'app.user.avatar', 'chat.multi_select_mode'. Invalid: 'userAvatar' (no dot), 'App.user' (upper case).
 * The test beside the generator enforces it (data-schema-key/valid-key).
 * === AUTO-GENERATED CONTENT START ===
 */

import { TRANSLATE_PROMPT } from '@shared/ai/prompts'

import * as PreferenceTypes from './preferenceTypes'

// Members stay in alphabetical order.

export interface PreferenceSchemas {
  default: {
    // target-key-definitions/complex/complex
    'app.developer_mode.enabled': boolean
    // target-key-definitions/complex/complex
    'app.dist.auto_update.enabled': boolean
    // target-key-definitions/complex/complex
    'app.dist.test_plan.channel': '' | PreferenceTypes.UpgradeChannel
    // target-key-definitions/complex/complex
    'app.dist.test_plan.enabled': boolean
    // target-key-definitions/complex/complex
    'app.language': PreferenceTypes.AppLanguage | null
    // target-key-definitions/complex/complex
    'app.launch_at_login': boolean
    // target-key-definitions/complex/complex
    'app.notification.assistant.enabled': boolean
    // target-key-definitions/complex/complex
    'app.notification.backup.enabled': boolean
    // target-key-definitions/complex/complex
    'app.notification.knowledge.enabled': boolean
    // target-key-definitions/complex/complex
    'app.onboarding.provider_setup.status': 'pending' | 'completed'
    // target-key-definitions/complex/complex
    'app.power.prevent_sleep_when_busy': boolean
    // target-key-definitions/complex/complex
    'app.privacy.accepted_policy_version': string
    // target-key-definitions/complex/complex
    'app.privacy.data_collection.enabled': boolean
    // target-key-definitions/complex/complex
    'app.proxy.bypass_rules': string
    // target-key-definitions/complex/complex
    'app.proxy.mode': 'system' | 'none' | 'custom'
    // target-key-definitions/complex/complex
    'app.proxy.url': string
    // target-key-definitions/complex/complex
    'app.spell_check.enabled': boolean
    // target-key-definitions/complex/complex
    'app.spell_check.languages': string[]
    // target-key-definitions/complex/complex
    'app.tray.enabled': boolean
    // target-key-definitions/complex/complex
    'app.tray.on_close': boolean
    // target-key-definitions/complex/complex
    'app.tray.on_launch': boolean
    // target-key-definitions/complex/complex
    'app.use_system_title_bar': boolean
    // target-key-definitions/complex/complex
    'app.user.avatar': string
    // target-key-definitions/complex/complex
    'app.user.name': string
    // target-key-definitions/complex/complex
    'app.zoom_factor': number
    // target-key-definitions/complex/complex
    'chat.code.fancy_block': boolean
    // target-key-definitions/complex/complex
    'chat.code.line_numbers': boolean
    // target-key-definitions/complex/complex
    'chat.code.plantuml_server': string
    // target-key-definitions/complex/complex
    'chat.code.theme_dark': string
    // target-key-definitions/complex/complex
    'chat.code.theme_light': string
    // target-key-definitions/complex/complex
    'chat.code.wrap': boolean
    // target-key-definitions/complex/complex
    'chat.context_settings.compress.enabled': boolean
    // target-key-definitions/complex/complex
    'chat.context_settings.compress.model_id': PreferenceTypes.UniqueModelId | null
    // target-key-definitions/complex/complex
    'chat.context_settings.enabled': boolean
    // target-key-definitions/complex/complex
    'chat.context_settings.truncate_threshold': number
    // target-key-definitions/complex/complex
    'chat.default_model_id': PreferenceTypes.UniqueModelId | null
    // target-key-definitions/complex/complex
    'chat.input.pinned_tools.agent': string[]
    // target-key-definitions/complex/complex
    'chat.input.pinned_tools.chat': string[]
    // target-key-definitions/complex/complex
    'chat.input.send_shortcut': PreferenceTypes.SendShortcut
    // target-key-definitions/complex/complex
    'chat.input.show_estimated_tokens': boolean
    // target-key-definitions/complex/complex
    'chat.link.icon_services': string
    // target-key-definitions/complex/complex
    'chat.message.confirm_delete': boolean
    // target-key-definitions/complex/complex
    'chat.message.font': 'system' | 'serif'
    // target-key-definitions/complex/complex
    'chat.message.font_size': number
    // target-key-definitions/complex/complex
    'chat.message.math.single_dollar': boolean
    // target-key-definitions/complex/complex
    'chat.message.multi_model.grid_columns': number
    // target-key-definitions/complex/complex
    'chat.message.multi_model.grid_popover_trigger': 'hover' | 'click'
    // target-key-definitions/complex/complex
    'chat.message.multi_model.style': 'horizontal' | 'grid' | 'fold' | 'vertical'
    // target-key-definitions/complex/complex
    'chat.message.navigation_mode': 'none' | 'anchor' | 'buttons'
    // target-key-definitions/complex/complex
    'chat.message.render_as_markdown': boolean
    // target-key-definitions/complex/complex
    'chat.message.show_outline': boolean
    // target-key-definitions/complex/complex
    'chat.message.style': 'plain' | 'bubble'
    // target-key-definitions/complex/complex
    'chat.message.thought.auto_collapse': boolean
    // target-key-definitions/complex/complex
    'chat.narrow_mode': boolean
    // target-key-definitions/complex/complex
    'chat.web_search.client_tools_preferred': boolean
    // target-key-definitions/complex/complex
    'chat.web_search.compression.cutoff_limit': number
    // target-key-definitions/complex/complex
    'chat.web_search.compression.method': 'none' | 'cutoff'
    // target-key-definitions/complex/complex
    'chat.web_search.default_fetch_urls_provider': PreferenceTypes.WebSearchProviderId | null
    // target-key-definitions/complex/complex
    'chat.web_search.default_search_keywords_provider': PreferenceTypes.WebSearchProviderId | null
    // target-key-definitions/complex/complex
    'chat.web_search.exclude_domains': string[]
    // target-key-definitions/complex/complex
    'chat.web_search.max_results': number
    // target-key-definitions/complex/complex
    'chat.web_search.provider_overrides': Partial<
      Record<PreferenceTypes.WebSearchProviderId, PreferenceTypes.WebSearchProviderOverride>
    >
    // target-key-definitions/complex/complex
    'data.backup.general.skip_backup_file': boolean
    // target-key-definitions/complex/complex
    'data.backup.local.auto_sync': boolean
    // target-key-definitions/complex/complex
    'data.backup.local.dir': string
    // target-key-definitions/complex/complex
    'data.backup.local.max_backups': number
    // target-key-definitions/complex/complex
    'data.backup.local.skip_backup_file': boolean
    // target-key-definitions/complex/complex
    'data.backup.local.sync_interval': number
    // target-key-definitions/complex/complex
    'data.backup.nutstore.auto_sync': boolean
    // target-key-definitions/complex/complex
    'data.backup.nutstore.max_backups': number
    // target-key-definitions/complex/complex
    'data.backup.nutstore.path': string
    // target-key-definitions/complex/complex
    'data.backup.nutstore.skip_backup_file': boolean
    // target-key-definitions/complex/complex
    'data.backup.nutstore.sync_interval': number
    // target-key-definitions/complex/complex
    'data.backup.nutstore.token': string
    // target-key-definitions/complex/complex
    'data.backup.s3.access_key_id': string
    // target-key-definitions/complex/complex
    'data.backup.s3.auto_sync': boolean
    // target-key-definitions/complex/complex
    'data.backup.s3.bucket': string
    // target-key-definitions/complex/complex
    'data.backup.s3.endpoint': string
    // target-key-definitions/complex/complex
    'data.backup.s3.max_backups': number
    // target-key-definitions/complex/complex
    'data.backup.s3.region': string
    // target-key-definitions/complex/complex
    'data.backup.s3.root': string
    // target-key-definitions/complex/complex
    'data.backup.s3.secret_access_key': string
    // target-key-definitions/complex/complex
    'data.backup.s3.skip_backup_file': boolean
    // target-key-definitions/complex/complex
    'data.backup.s3.sync_interval': number
    // target-key-definitions/complex/complex
    'data.backup.webdav.auto_sync': boolean
    // target-key-definitions/complex/complex
    'data.backup.webdav.disable_stream': boolean
    // target-key-definitions/complex/complex
    'data.backup.webdav.host': string
    // target-key-definitions/complex/complex
    'data.backup.webdav.max_backups': number
    // target-key-definitions/complex/complex
    'data.backup.webdav.pass': string
    // target-key-definitions/complex/complex
    'data.backup.webdav.path': string
    // target-key-definitions/complex/complex
    'data.backup.webdav.skip_backup_file': boolean
    // target-key-definitions/complex/complex
    'data.backup.webdav.sync_interval': number
    // target-key-definitions/complex/complex
    'data.backup.webdav.user': string
    // target-key-definitions/complex/complex
    'data.export.markdown.exclude_citations': boolean
    // target-key-definitions/complex/complex
    'data.export.markdown.force_dollar_math': boolean
    // target-key-definitions/complex/complex
    'data.export.markdown.path': string
    // target-key-definitions/complex/complex
    'data.export.markdown.show_model_name': boolean
    // target-key-definitions/complex/complex
    'data.export.markdown.show_model_provider': boolean
    // target-key-definitions/complex/complex
    'data.export.markdown.standardize_citations': boolean
    // target-key-definitions/complex/complex
    'data.export.markdown.use_topic_naming_for_message_title': boolean
    // target-key-definitions/complex/complex
    'data.export.menu.docx': boolean
    // target-key-definitions/complex/complex
    'data.export.menu.image': boolean
    // target-key-definitions/complex/complex
    'data.export.menu.joplin': boolean
    // target-key-definitions/complex/complex
    'data.export.menu.markdown': boolean
    // target-key-definitions/complex/complex
    'data.export.menu.markdown_reason': boolean
    // target-key-definitions/complex/complex
    'data.export.menu.notion': boolean
    // target-key-definitions/complex/complex
    'data.export.menu.obsidian': boolean
    // target-key-definitions/complex/complex
    'data.export.menu.siyuan': boolean
    // target-key-definitions/complex/complex
    'data.export.menu.yuque': boolean
    // target-key-definitions/complex/complex
    'data.integration.joplin.export_reasoning': boolean
    // target-key-definitions/complex/complex
    'data.integration.joplin.token': string
    // target-key-definitions/complex/complex
    'data.integration.joplin.url': string
    // target-key-definitions/complex/complex
    'data.integration.notion.api_key': string
    // target-key-definitions/complex/complex
    'data.integration.notion.database_id': string
    // target-key-definitions/complex/complex
    'data.integration.notion.export_reasoning': boolean
    // target-key-definitions/complex/complex
    'data.integration.notion.page_name_key': string
    // target-key-definitions/complex/complex
    'data.integration.obsidian.default_vault': string
    // target-key-definitions/complex/complex
    'data.integration.siyuan.api_url': string
    // target-key-definitions/complex/complex
    'data.integration.siyuan.box_id': string
    // target-key-definitions/complex/complex
    'data.integration.siyuan.root_path': string
    // target-key-definitions/complex/complex
    'data.integration.siyuan.token': string
    // target-key-definitions/complex/complex
    'data.integration.yuque.repo_id': string
    // target-key-definitions/complex/complex
    'data.integration.yuque.token': string
    // target-key-definitions/complex/complex
    'feature.api_gateway.api_key': string
    // target-key-definitions/complex/complex
    'feature.api_gateway.enabled': boolean
    // target-key-definitions/complex/complex
    'feature.api_gateway.host': string
    // target-key-definitions/complex/complex
    'feature.api_gateway.port': number
    // target-key-definitions/complex/complex
    'feature.binary.install_settings': PreferenceTypes.BinaryInstallSettings
    // target-key-definitions/complex/complex
    'feature.binary.tools': PreferenceTypes.BinaryToolDefinition[]
    // target-key-definitions/complex/complex
    'feature.code_cli.tools': Partial<Record<PreferenceTypes.CodeCli, PreferenceTypes.CodeToolState>>
    // target-key-definitions/complex/complex
    'feature.file_processing.default_document_to_markdown_processor': PreferenceTypes.FileProcessorId | null
    // target-key-definitions/complex/complex
    'feature.file_processing.default_image_to_text_processor': PreferenceTypes.FileProcessorId | null
    // target-key-definitions/complex/complex
    'feature.file_processing.overrides': Partial<
      Record<PreferenceTypes.FileProcessorId, PreferenceTypes.FileProcessorOverride>
    >
    // target-key-definitions/complex/complex
    'feature.local_models.hub_url': string
    // target-key-definitions/complex/complex
    'feature.mcp.unsaved_edits': Record<string, Record<string, string>>
    // target-key-definitions/complex/complex
    'feature.notes.default_edit_mode': 'rich' | 'source'
    // target-key-definitions/complex/complex
    'feature.notes.default_view_mode': 'edit' | 'read'
    // target-key-definitions/complex/complex
    'feature.notes.font_family': 'default' | 'serif'
    // target-key-definitions/complex/complex
    'feature.notes.font_size': 14 | 16 | 20
    // target-key-definitions/complex/complex
    'feature.notes.full_width': boolean
    // target-key-definitions/complex/complex
    'feature.notes.path': string
    // target-key-definitions/complex/complex
    'feature.notes.show_tab_status': boolean
    // target-key-definitions/complex/complex
    'feature.notes.show_table_of_contents': boolean
    // target-key-definitions/complex/complex
    'feature.notes.show_workspace': boolean
    // target-key-definitions/complex/complex
    'feature.notes.sort_type': PreferenceTypes.NotesSortType
    // target-key-definitions/complex/complex
    'feature.openclaw.gateway_port': number | null
    // target-key-definitions/complex/complex
    'feature.openclaw.selected_model_id': PreferenceTypes.UniqueModelId | null
    // target-key-definitions/complex/complex
    'feature.paintings.default_model_id': PreferenceTypes.UniqueModelId | null
    // target-key-definitions/complex/complex
    'feature.paintings.default_provider': string
    // target-key-definitions/complex/complex
    'feature.quick_assistant.assistant_id': string | null
    // target-key-definitions/complex/complex
    'feature.quick_assistant.enabled': boolean
    // target-key-definitions/complex/complex
    'feature.quick_assistant.model_id': PreferenceTypes.UniqueModelId | null
    // target-key-definitions/complex/complex
    'feature.quick_assistant.open_on_tray_click': boolean
    // target-key-definitions/complex/complex
    'feature.selection.action_items': PreferenceTypes.SelectionActionItem[]
    // target-key-definitions/complex/complex
    'feature.selection.compact': boolean
    // target-key-definitions/complex/complex
    'feature.selection.enabled': boolean
    // target-key-definitions/complex/complex
    'feature.selection.filter_list': string[]
    // target-key-definitions/complex/complex
    'feature.selection.filter_mode': PreferenceTypes.SelectionFilterMode
    // target-key-definitions/complex/complex
    'feature.selection.follow_toolbar': boolean
    // target-key-definitions/complex/complex
    'feature.selection.remember_win_size': boolean
    // target-key-definitions/complex/complex
    'feature.selection.trigger_mode': PreferenceTypes.SelectionTriggerMode
    // target-key-definitions/complex/complex
    'feature.translate.action.alter_lang': PreferenceTypes.LangCode
    // target-key-definitions/complex/complex
    'feature.translate.action.preferred_lang': PreferenceTypes.LangCode
    // target-key-definitions/complex/complex
    'feature.translate.auto_detection_method': 'auto' | 'franc' | 'llm'
    // target-key-definitions/complex/complex
    'feature.translate.mini_window.target_lang': PreferenceTypes.LangCode
    // target-key-definitions/complex/complex
    'feature.translate.model_id': PreferenceTypes.UniqueModelId | null
    // target-key-definitions/complex/complex
    'feature.translate.model_prompt': string
    // target-key-definitions/complex/complex
    'feature.translate.page.bidirectional_enabled': boolean
    // target-key-definitions/complex/complex
    'feature.translate.page.bidirectional_pair': [PreferenceTypes.LangCode, PreferenceTypes.LangCode]
    // target-key-definitions/complex/complex
    'feature.translate.page.render_markdown': boolean
    // target-key-definitions/complex/complex
    'feature.translate.page.scroll_sync': boolean
    // target-key-definitions/complex/complex
    'feature.translate.page.source_language': 'auto' | PreferenceTypes.LangCode
    // target-key-definitions/complex/complex
    'feature.translate.page.target_language': PreferenceTypes.LangCode
    // target-key-definitions/complex/complex
    'shortcut.app.fullscreen.exit': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.app.search': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.app.settings.open': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.app.sidebar.toggle': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.app.window.show': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.app.zoom.in': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.app.zoom.out': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.app.zoom.reset': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.chat.message.copy_last': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.chat.message.search': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.chat.model.select': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.notes.print': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.quick_assistant.toggle': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.selection.capture_text': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.selection.toggle': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.topic.create': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.topic.rename': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'shortcut.topic.sidebar.toggle': PreferenceTypes.ShortcutPreference
    // target-key-definitions/complex/complex
    'topic.naming.enabled': boolean
    // target-key-definitions/complex/complex
    'topic.naming.model_id': PreferenceTypes.UniqueModelId | null
    // target-key-definitions/complex/complex
    'topic.naming_prompt': string
    // target-key-definitions/complex/complex
    'topic.tab.show': boolean
    // target-key-definitions/complex/complex
    'ui.agent_icon_type': 'emoji' | 'model' | 'none'
    // target-key-definitions/complex/complex
    'ui.assistant_icon_type': 'emoji' | 'model' | 'none'
    // target-key-definitions/complex/complex
    'ui.custom_css': string
    // target-key-definitions/complex/complex
    'ui.launchpad.app_order': PreferenceTypes.SidebarAppId[]
    // target-key-definitions/complex/complex
    'ui.menu_presentation_mode': 'zentri' | 'native'
    // target-key-definitions/complex/complex
    'ui.session_list.display_mode': 'time' | 'agent' | 'workdir'
    // target-key-definitions/complex/complex
    'ui.session_list.position': 'left' | 'right'
    // target-key-definitions/complex/complex
    'ui.sidebar.favorites': PreferenceTypes.SidebarFavorite[]
    // target-key-definitions/complex/complex
    'ui.theme_mode': PreferenceTypes.ThemeMode
    // target-key-definitions/complex/complex
    'ui.theme_user.code_font_family': string
    // target-key-definitions/complex/complex
    'ui.theme_user.color_primary': string
    // target-key-definitions/complex/complex
    'ui.theme_user.font_family': string
    // target-key-definitions/complex/complex
    'ui.topic_list.display_mode': 'assistant' | 'time'
    // target-key-definitions/complex/complex
    'ui.topic_list.group_by_tag': boolean
    // target-key-definitions/complex/complex
    'ui.topic_list.position': 'left' | 'right'
    // target-key-definitions/complex/complex
    'ui.usage.first_day_of_week': 0 | 1 | 2 | 3 | 4 | 5 | 6 | null
    // target-key-definitions/complex/complex
    'ui.window_style': 'opaque' | 'transparent'
  }
}

// Keys stay ascending, case-sensitive and not in natural order.
export const DefaultPreferences: PreferenceSchemas = {
  default: {
    'app.developer_mode.enabled': false,
    'app.dist.auto_update.enabled': true,
    'app.dist.test_plan.channel': '',
    'app.dist.test_plan.enabled': false,
    'app.language': null,
    'app.launch_at_login': false,
    'app.notification.assistant.enabled': true,
    'app.notification.backup.enabled': true,
    'app.notification.knowledge.enabled': true,
    'app.onboarding.provider_setup.status': 'pending',
    'app.power.prevent_sleep_when_busy': false,
    'app.privacy.accepted_policy_version': '',
    'app.privacy.data_collection.enabled': false,
    'app.proxy.bypass_rules': 'localhost,127.0.0.1,::1',
    'app.proxy.mode': 'system',
    'app.proxy.url': '',
    'app.spell_check.enabled': false,
    'app.spell_check.languages': [],
    'app.tray.enabled': true,
    'app.tray.on_close': false,
    'app.tray.on_launch': false,
    'app.use_system_title_bar': false,
    'app.user.avatar': '',
    'app.user.name': '',
    'app.zoom_factor': 1,
    'chat.code.fancy_block': true,
    'chat.code.line_numbers': false,
    'chat.code.plantuml_server': '',
    'chat.code.theme_dark': 'github-dark',
    'chat.code.theme_light': 'github-light',
    'chat.code.wrap': false,
    'chat.context_settings.compress.enabled': true,
    'chat.context_settings.compress.model_id': null,
    'chat.context_settings.enabled': true,
    'chat.context_settings.truncate_threshold': 32000,
    'chat.default_model_id': null,
    'chat.input.pinned_tools.agent': ['attachment'],
    'chat.input.pinned_tools.chat': ['attachment', 'web-search'],
    'chat.input.send_shortcut': 'Enter',
    'chat.input.show_estimated_tokens': false,
    'chat.link.icon_services': '',
    'chat.message.confirm_delete': true,
    'chat.message.font': 'system',
    'chat.message.font_size': 14,
    'chat.message.math.single_dollar': true,
    'chat.message.multi_model.grid_columns': 2,
    'chat.message.multi_model.grid_popover_trigger': 'hover',
    'chat.message.multi_model.style': 'horizontal',
    'chat.message.navigation_mode': 'none',
    'chat.message.render_as_markdown': false,
    'chat.message.show_outline': false,
    'chat.message.style': 'plain',
    'chat.message.thought.auto_collapse': true,
    'chat.narrow_mode': false,
    'chat.web_search.client_tools_preferred': true,
    'chat.web_search.compression.cutoff_limit': 2000,
    'chat.web_search.compression.method': 'none',
    'chat.web_search.default_fetch_urls_provider': 'fetch',
    'chat.web_search.default_search_keywords_provider': null,
    'chat.web_search.exclude_domains': [],
    'chat.web_search.max_results': 5,
    'chat.web_search.provider_overrides': {},
    'data.backup.general.skip_backup_file': false,
    'data.backup.local.auto_sync': false,
    'data.backup.local.dir': '',
    'data.backup.local.max_backups': 0,
    'data.backup.local.skip_backup_file': false,
    'data.backup.local.sync_interval': 0,
    'data.backup.nutstore.auto_sync': false,
    'data.backup.nutstore.max_backups': 0,
    'data.backup.nutstore.path': '/zentri-studio',
    'data.backup.nutstore.skip_backup_file': false,
    'data.backup.nutstore.sync_interval': 0,
    'data.backup.nutstore.token': '',
    'data.backup.s3.access_key_id': '',
    'data.backup.s3.auto_sync': false,
    'data.backup.s3.bucket': '',
    'data.backup.s3.endpoint': '',
    'data.backup.s3.max_backups': 0,
    'data.backup.s3.region': '',
    'data.backup.s3.root': '',
    'data.backup.s3.secret_access_key': '',
    'data.backup.s3.skip_backup_file': false,
    'data.backup.s3.sync_interval': 0,
    'data.backup.webdav.auto_sync': false,
    'data.backup.webdav.disable_stream': false,
    'data.backup.webdav.host': '',
    'data.backup.webdav.max_backups': 0,
    'data.backup.webdav.pass': '',
    'data.backup.webdav.path': '/zentri-studio',
    'data.backup.webdav.skip_backup_file': false,
    'data.backup.webdav.sync_interval': 0,
    'data.backup.webdav.user': '',
    'data.export.markdown.exclude_citations': false,
    'data.export.markdown.force_dollar_math': true,
    'data.export.markdown.path': '',
    'data.export.markdown.show_model_name': false,
    'data.export.markdown.show_model_provider': false,
    'data.export.markdown.standardize_citations': false,
    'data.export.markdown.use_topic_naming_for_message_title': false,
    'data.export.menu.docx': true,
    'data.export.menu.image': true,
    'data.export.menu.joplin': true,
    'data.export.menu.markdown': true,
    'data.export.menu.markdown_reason': true,
    'data.export.menu.notion': true,
    'data.export.menu.obsidian': true,
    'data.export.menu.siyuan': true,
    'data.export.menu.yuque': true,
    'data.integration.joplin.export_reasoning': false,
    'data.integration.joplin.token': '',
    'data.integration.joplin.url': '',
    'data.integration.notion.api_key': '',
    'data.integration.notion.database_id': '',
    'data.integration.notion.export_reasoning': false,
    'data.integration.notion.page_name_key': '',
    'data.integration.obsidian.default_vault': '',
    'data.integration.siyuan.api_url': '',
    'data.integration.siyuan.box_id': '',
    'data.integration.siyuan.root_path': '',
    'data.integration.siyuan.token': '',
    'data.integration.yuque.repo_id': '',
    'data.integration.yuque.token': '',
    'feature.api_gateway.api_key': '',
    'feature.api_gateway.enabled': false,
    'feature.api_gateway.host': '127.0.0.1',
    'feature.api_gateway.port': 23333,
    'feature.binary.install_settings': {
      githubMirror: '',
      npmRegistry: '',
      pipIndexUrl: '',
      githubToken: '',
      verifySignatures: true,
    },
    'feature.binary.tools': [],
    'feature.code_cli.tools': {},
    'feature.file_processing.default_document_to_markdown_processor': null,
    'feature.file_processing.default_image_to_text_processor': null,
    'feature.file_processing.overrides': {},
    'feature.local_models.hub_url': '',
    'feature.mcp.unsaved_edits': {},
    'feature.notes.default_edit_mode': 'rich',
    'feature.notes.default_view_mode': 'edit',
    'feature.notes.font_family': 'default',
    'feature.notes.font_size': 16,
    'feature.notes.full_width': false,
    'feature.notes.path': '',
    'feature.notes.show_tab_status': true,
    'feature.notes.show_table_of_contents': true,
    'feature.notes.show_workspace': true,
    'feature.notes.sort_type': 'sort_a2z',
    'feature.openclaw.gateway_port': null,
    'feature.openclaw.selected_model_id': null,
    'feature.paintings.default_model_id': null,
    'feature.paintings.default_provider': '',
    'feature.quick_assistant.assistant_id': null,
    'feature.quick_assistant.enabled': false,
    'feature.quick_assistant.model_id': null,
    'feature.quick_assistant.open_on_tray_click': false,
    'feature.selection.action_items': [
      {
        id: 'translate',
        name: 'selection.action.builtin.translate',
        enabled: true,
        isBuiltIn: true,
        icon: 'languages',
      },
      {
        id: 'explain',
        name: 'selection.action.builtin.explain',
        enabled: true,
        isBuiltIn: true,
        icon: 'file-question',
      },
      {
        id: 'summary',
        name: 'selection.action.builtin.summary',
        enabled: true,
        isBuiltIn: true,
        icon: 'scan-text',
      },
      {
        id: 'search',
        name: 'selection.action.builtin.search',
        enabled: true,
        isBuiltIn: true,
        icon: 'search',
      },
      {
        id: 'copy',
        name: 'selection.action.builtin.copy',
        enabled: true,
        isBuiltIn: true,
        icon: 'clipboard-copy',
      },
      { id: 'quote', name: 'selection.action.builtin.quote', enabled: false, isBuiltIn: true, icon: 'quote' },
    ],
    'feature.selection.compact': false,
    'feature.selection.enabled': false,
    'feature.selection.filter_list': [],
    'feature.selection.filter_mode': 'default',
    'feature.selection.follow_toolbar': true,
    'feature.selection.remember_win_size': false,
    'feature.selection.trigger_mode': 'selected',
    'feature.translate.action.alter_lang': 'zh-cn',
    'feature.translate.action.preferred_lang': 'en-us',
    'feature.translate.auto_detection_method': 'auto',
    'feature.translate.mini_window.target_lang': 'en-us',
    'feature.translate.model_id': null,
    'feature.translate.model_prompt': TRANSLATE_PROMPT,
    'feature.translate.page.bidirectional_enabled': false,
    'feature.translate.page.bidirectional_pair': ['en-us', 'zh-cn'],
    'feature.translate.page.render_markdown': false,
    'feature.translate.page.scroll_sync': true,
    'feature.translate.page.source_language': 'auto',
    'feature.translate.page.target_language': 'en-us',
    'shortcut.app.fullscreen.exit': { binding: ['Escape'], enabled: true },
    'shortcut.app.search': { binding: ['CommandOrControl', 'K'], enabled: true },
    'shortcut.app.settings.open': { binding: ['CommandOrControl', ','], enabled: true },
    'shortcut.app.sidebar.toggle': { binding: ['CommandOrControl', '['], enabled: true },
    'shortcut.app.window.show': { binding: [], enabled: true },
    'shortcut.app.zoom.in': { binding: ['CommandOrControl', '='], enabled: true },
    'shortcut.app.zoom.out': { binding: ['CommandOrControl', '-'], enabled: true },
    'shortcut.app.zoom.reset': { binding: ['CommandOrControl', '0'], enabled: true },
    'shortcut.chat.message.copy_last': { binding: ['CommandOrControl', 'Shift', 'C'], enabled: true },
    'shortcut.chat.message.search': { binding: ['CommandOrControl', 'F'], enabled: true },
    'shortcut.chat.model.select': { binding: ['CommandOrControl', 'Shift', 'M'], enabled: true },
    'shortcut.notes.print': { binding: ['CommandOrControl', 'P'], enabled: true },
    'shortcut.quick_assistant.toggle': { binding: ['CommandOrControl', 'Shift', 'Space'], enabled: true },
    'shortcut.selection.capture_text': { binding: [], enabled: true },
    'shortcut.selection.toggle': { binding: [], enabled: true },
    'shortcut.topic.create': { binding: ['CommandOrControl', 'N'], enabled: true },
    'shortcut.topic.rename': { binding: [], enabled: true },
    'shortcut.topic.sidebar.toggle': { binding: ['CommandOrControl', ']'], enabled: true },
    'topic.naming.enabled': true,
    'topic.naming.model_id': null,
    'topic.naming_prompt': '',
    'topic.tab.show': true,
    'ui.agent_icon_type': 'emoji',
    'ui.assistant_icon_type': 'emoji',
    'ui.custom_css': '',
    'ui.launchpad.app_order': [],
    'ui.menu_presentation_mode': 'zentri',
    'ui.session_list.display_mode': 'agent',
    'ui.session_list.position': 'left',
    'ui.sidebar.favorites': [
      { type: 'app', id: 'assistants' },
      { type: 'app', id: 'agents' },
      { type: 'app', id: 'paintings' },
      { type: 'app', id: 'translate' },
      { type: 'app', id: 'mini_app' },
      { type: 'app', id: 'knowledge' },
      { type: 'app', id: 'files' },
      { type: 'app', id: 'code_tools' },
      { type: 'app', id: 'notes' },
    ],
    'ui.theme_mode': 'system',
    'ui.theme_user.code_font_family': '',
    'ui.theme_user.color_primary': '#2563EB',
    'ui.theme_user.font_family': '',
    'ui.topic_list.display_mode': 'assistant',
    'ui.topic_list.group_by_tag': false,
    'ui.topic_list.position': 'left',
    'ui.usage.first_day_of_week': null,
    'ui.window_style': 'opaque',
  },
}

// === AUTO-GENERATED CONTENT END ===
