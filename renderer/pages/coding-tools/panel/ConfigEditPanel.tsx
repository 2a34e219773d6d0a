import { CLI_CONFIG_FILE_SPECS } from '@shared/data/codingTool'
import type { Model, UniqueModelId } from '@shared/data/model'
import type { CliConfigFile } from '@shared/ipc/codingTools'
import { ChevronDownIcon } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Alert,
  Button,
  cn,
  CodeEditor,
  PageSidePanel,
  PanelButtons,
  SegmentedControl,
  UnsavedInput,
} from '@renderer/components/kit'

import { CLAUDE_MODEL_ROLES, type ConfigBlob, readRole } from '../config/options'
import { writePath } from '../config/settings'
import { describeConnection } from '../config/tools'
import { toToolModelName } from '../config/writing'
import { ModelField, type ModelFieldProps } from './ModelField'
import { ToolConfigFields } from './ToolConfigFields'
import { useConfigDraftController } from './useConfigDraftController'

interface ConfigEditPanelProps extends Omit<ComponentProps<typeof PanelForm>, 'controller'> {
  controller: Parameters<typeof useConfigDraftController>[0]
}

/** How a tool uses one provider: the model, the tool's options, and the files that come of it. */
export const ConfigEditPanel = ({ controller, ...form }: ConfigEditPanelProps) => (
  <PanelForm {...form} controller={useConfigDraftController(controller)} onClose={controller.onClose} />
)

interface PanelFormProps {
  title: string
  toolName: string
  controller: ReturnType<typeof useConfigDraftController>
  cliTool: ComponentProps<typeof ToolConfigFields>['cliTool']
  isGateway: boolean
  modelFilter: (model: Model) => boolean
  models: ReadonlyMap<UniqueModelId, Model>
  /** Saving writes the tool's files; else they are only shown. */
  willBeWritten: boolean
  /** The switch waits for a model. */
  isWaiting: boolean
  onClose: () => void
}

function PanelForm({
  title,
  toolName,
  controller,
  cliTool,
  isGateway,
  modelFilter,
  models,
  willBeWritten,
  isWaiting,
  onClose,
}: PanelFormProps) {
  const { t } = useTranslation()
  const [isAdvancedOpen, setIsAdvancedOpen] = useState(false)
  const { draft, isDirty, isSubmitting, claudeModelMode, change } = controller
  const isDetailed = claudeModelMode === 'detailed'
  const hasModel = isDetailed
    ? CLAUDE_MODEL_ROLES.some((role) => readRole(draft.config, role))
    : draft.modelId
  const canSave = (isDirty || isWaiting) && !draft.error && (draft.foreign !== null || Boolean(hasModel))
  return (
    <PageSidePanel
      open
      onClose={onClose}
      title={title}
      contentClassName="sm:[--dialog-width:480px]"
      footer={
        <PanelButtons
          canSubmit={canSave}
          isBusy={isSubmitting}
          onSubmit={controller.save}
          onCancel={onClose}
        />
      }
    >
      <div className="flex flex-col gap-5 pt-1 pr-3">
        <UnsavedInput when={isDirty} />
        {draft.foreign && (
          <Alert
            type="warning"
            description={t('code.foreign_connection', {
              toolName,
              target: describeConnection(draft.foreign),
            })}
            action={
              <Button size="sm" variant="outline" onClick={controller.takeOver}>
                {t('code.take_over')}
              </Button>
            }
          />
        )}
        <div className="flex flex-col gap-2">
          <div className="flex min-h-7 items-center justify-between">
            <span className="text-xs text-muted-foreground">{t('common.model')}</span>
            {cliTool === 'claude-code' && (
              <SegmentedControl
                size="sm"
                aria-label={t('common.model')}
                value={claudeModelMode}
                options={[
                  { value: 'common', label: t('code.claude_models.common') },
                  { value: 'detailed', label: t('code.claude_models.detailed') },
                ]}
                onValueChange={controller.changeClaudeModelMode}
              />
            )}
          </div>
          {isDetailed ? (
            <ClaudeRoleModels
              config={draft.config}
              filter={modelFilter}
              models={models}
              isGateway={isGateway}
              onChange={(config) => change({ config })}
            />
          ) : (
            <ModelField
              label={t('common.model')}
              value={draft.modelId}
              filter={modelFilter}
              onSelect={(modelId) => change({ modelId })}
            />
          )}
        </div>
        <ToolConfigFields cliTool={cliTool} config={draft.config} onChange={(config) => change({ config })} />
        {draft.error && <Alert type="error" description={draft.error} />}
        <AdvancedConfigToggle open={isAdvancedOpen} onToggle={() => setIsAdvancedOpen(!isAdvancedOpen)}>
          <ConfigFiles files={draft.files} onChange={willBeWritten ? controller.changeFiles : undefined} />
        </AdvancedConfigToggle>
      </div>
    </PageSidePanel>
  )
}

// ---- models --------------------------------------------------------------------------------------------------------

interface RoleModelsProps extends Pick<ModelFieldProps, 'filter'> {
  config: ConfigBlob
  models: ReadonlyMap<UniqueModelId, Model>
  isGateway: boolean
  onChange: (config: ConfigBlob) => void
}

/** Claude Code takes a model for difficult, one for usual and one for small work. */
function ClaudeRoleModels({ config, filter, models, isGateway, onChange }: RoleModelsProps) {
  const { t } = useTranslation()
  const offered = [...models.values()].filter(filter)
  return (
    <div data-ui="code.claude-role-model-selector" className="flex flex-col gap-2">
      {CLAUDE_MODEL_ROLES.map((role) => {
        const label = t(`code.claude_models.${role}`)
        const name = readRole(config, role)
        const chosen = name ? offered.find((model) => toToolModelName(model, isGateway) === name) : undefined
        return (
          <div key={role} className="flex items-center gap-3">
            <span className="w-28 shrink-0 text-xs text-muted-foreground">{label}</span>
            <div className="min-w-0 flex-1">
              <ModelField
                label={label}
                value={chosen?.id ?? null}
                filter={filter}
                onSelect={(modelId) => {
                  const model = models.get(modelId)
                  if (model) onChange(writePath(config, ['env', role], toToolModelName(model, isGateway)))
                }}
              />
            </div>
          </div>
        )
      })}
    </div>
  )
}

// ---- what most people don't need -------------------------------------------------------------------------------------

interface AdvancedConfigToggleProps {
  open: boolean
  onToggle: () => void
  children: ReactNode
}

function AdvancedConfigToggle({ open, onToggle, children }: AdvancedConfigToggleProps) {
  const { t } = useTranslation()
  return (
    <div data-ui="code.advanced-config-toggle" data-state={open ? 'open' : 'closed'}>
      <button
        type="button"
        aria-expanded={open}
        className="flex items-center gap-1 text-xs text-muted-foreground hover:text-foreground"
        onClick={onToggle}
      >
        <ChevronDownIcon
          size={14}
          aria-hidden
          className={cn('transition-transform duration-200', open && 'rotate-180')}
        />
        {t('common.advanced_settings')}
      </button>
      {open && <div className="pt-3">{children}</div>}
    </div>
  )
}

interface ConfigFilesProps {
  files: readonly CliConfigFile[]
  onChange: ((files: readonly CliConfigFile[]) => void) | undefined
}

function ConfigFiles({ files, onChange }: ConfigFilesProps) {
  const id = useId()
  return (
    <div className="flex flex-col gap-4">
      {files.map((file) => (
        <div key={file.target} className="flex flex-col gap-1.5">
          <span
            id={`${id}-${file.target}`}
            className="truncate text-xs text-muted-foreground"
            title={file.path}
          >
            ~/{CLI_CONFIG_FILE_SPECS[file.target].path}
          </span>
          <CodeEditor
            aria-label={file.path}
            value={file.content ?? ''}
            language={CLI_CONFIG_FILE_SPECS[file.target].language}
            fontSize={12}
            maxHeight="20rem"
            wrapped
            editable={onChange !== undefined}
            options={{ keymap: true }}
            className="overflow-hidden rounded-lg border"
            onChange={(content) =>
              content !== (file.content ?? '') &&
              onChange?.(files.map((other) => (other === file ? { ...file, content } : other)))
            }
          />
        </div>
      ))}
    </div>
  )
}
