import { CodeCli } from '@shared/data/preference'

import {
  CLAUDE_PERMISSION_MODES,
  CLAUDE_REASONING_EFFORTS,
  CODEX_PERMISSION_MODES,
  CODEX_REASONING_EFFORTS,
  GEMINI_APPROVAL_MODES,
  KIMI_PERMISSION_MODES,
  type Mode,
  OPEN_CODE_PERMISSION_MODES,
  QWEN_APPROVAL_MODES,
} from '../config/options'
import type { SettingsPath } from '../config/settings'

export interface SelectFieldRow {
  path: SettingsPath
  labelKey: string
  options: readonly Mode[]
  /** Offers to leave it to the tool. */
  unsetLabelKey?: string
}

export interface PillRow {
  path: SettingsPath
  labelKey: string
  /** What stands there while it is on; off leaves it to the tool. */
  on: unknown
}

interface ToolFieldRows {
  /** Marks the group for themes and tests. */
  ui: string
  selects: readonly SelectFieldRow[]
  pills: readonly PillRow[]
}

const permissionMode = 'code.adv.permission_mode'
const reasoningEffort = 'code.adv.reasoning_effort'
const usualMode = 'code.adv.permission_modes.default'
const usualEffort = 'code.adv.reasoning_efforts.default'

const pill = (path: string, labelKey: string, on: unknown = true): PillRow => ({
  path: path.split('.'),
  labelKey: `code.adv.${labelKey}`,
  on,
})

/** What a tool offers besides its model. Tools that aren't here have no options that we know of. */
export const TOOL_FIELDS: Partial<Record<CodeCli, ToolFieldRows>> = {
  [CodeCli.CLAUDE_CODE]: {
    ui: 'code.claude-config-fields',
    selects: [
      {
        path: ['permissions', 'defaultMode'],
        labelKey: permissionMode,
        options: CLAUDE_PERMISSION_MODES.filter(({ value }) => value !== 'default'),
        unsetLabelKey: usualMode,
      },
      {
        path: ['effortLevel'],
        labelKey: reasoningEffort,
        options: CLAUDE_REASONING_EFFORTS,
        unsetLabelKey: usualEffort,
      },
    ],
    pills: [],
  },
  [CodeCli.OPENAI_CODEX]: {
    ui: 'code.codex-config-fields',
    selects: [
      { path: ['permissionMode'], labelKey: permissionMode, options: CODEX_PERMISSION_MODES },
      {
        path: ['reasoningEffort'],
        labelKey: reasoningEffort,
        options: CODEX_REASONING_EFFORTS,
        unsetLabelKey: usualEffort,
      },
    ],
    pills: [
      pill('goalMode', 'codex.goal_mode'),
      pill('remoteCompaction', 'codex.remote_compaction'),
      pill('disableResponseStorage', 'codex.disable_response_storage'),
    ],
  },
  [CodeCli.OPEN_CODE]: {
    ui: 'code.open-code-config-fields',
    selects: [
      {
        path: ['permissionMode'],
        labelKey: permissionMode,
        options: OPEN_CODE_PERMISSION_MODES,
        unsetLabelKey: 'code.adv.permission_modes.default_allow_all',
      },
    ],
    pills: [
      pill('env.OPENCODE_REASONING', 'opencode.enable_reasoning', 'true'),
      pill('autoCompact', 'opencode.auto_compact'),
    ],
  },
  [CodeCli.GEMINI_CLI]: {
    ui: 'code.gemini-config-fields',
    selects: [
      {
        path: ['general', 'defaultApprovalMode'],
        labelKey: permissionMode,
        options: GEMINI_APPROVAL_MODES,
      },
    ],
    pills: [
      pill('general.vimMode', 'gemini.vim_mode'),
      pill('ui.hideBanner', 'gemini.hide_banner'),
      pill('privacy.usageStatisticsEnabled', 'gemini.disable_usage_stats', false),
      pill('general.checkpointing.enabled', 'gemini.checkpointing'),
    ],
  },
  [CodeCli.QWEN_CODE]: {
    ui: 'code.qwen-config-fields',
    selects: [{ path: ['tools', 'approvalMode'], labelKey: permissionMode, options: QWEN_APPROVAL_MODES }],
    pills: [pill('permissions.autoMode.classifyAllShell', 'qwen.classify_all_shell')],
  },
  [CodeCli.KIMI_CODE]: {
    ui: 'code.kimi-config-fields',
    selects: [
      { path: ['default_permission_mode'], labelKey: permissionMode, options: KIMI_PERMISSION_MODES },
    ],
    pills: [
      pill('default_plan_mode', 'kimi.plan_mode'),
      pill('telemetry', 'kimi.disable_telemetry', false),
      pill('thinking.enabled', 'kimi.thinking'),
      pill('experimental.micro_compaction', 'kimi.micro_compaction'),
      pill('background.keep_alive_on_exit', 'kimi.keep_background_tasks'),
    ],
  },
}
