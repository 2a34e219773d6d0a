import type { TerminalApp } from '@shared/data/preference'
import type { TerminalEntry } from '@shared/ipc/codingTools'
import { FolderOpenIcon } from 'lucide-react'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, FormDialog, Input, isLinux, Label, OptionSelect } from '@renderer/components/kit'

interface CurrentConfigPanelProps {
  directory: string | undefined
  terminals: readonly TerminalEntry[]
  selectedTerminal: TerminalApp | undefined
  onSelectFolder: () => void
  onSelectTerminal: (id: TerminalApp) => void
}

interface LaunchDialogProps extends CurrentConfigPanelProps {
  open: boolean
  onClose: () => void
  toolName: string
  onLaunch: () => void
  launching: boolean
  /** Said while the tool has to be installed first. */
  hint?: string | undefined
}

/** Asks where the tool is to work. */
export function LaunchDialog({
  open,
  onClose,
  toolName,
  onLaunch,
  launching,
  hint,
  ...settings
}: LaunchDialogProps) {
  const { t } = useTranslation()
  return (
    <FormDialog
      open={open}
      title={t('code.launch.title', { tool: toolName })}
      submitLabel={t('code.launch.label')}
      canSubmit={Boolean(settings.directory)}
      isBusy={launching}
      canLeave
      onSubmit={onLaunch}
      onClose={onClose}
    >
      <CurrentConfigPanel {...settings} />
      {hint && <p className="text-xs text-muted-foreground">{hint}</p>}
    </FormDialog>
  )
}

function CurrentConfigPanel({
  directory,
  terminals,
  selectedTerminal,
  onSelectFolder,
  onSelectTerminal,
}: CurrentConfigPanelProps) {
  const { t } = useTranslation()
  const id = useId()
  return (
    <div data-ui="code.current-config-panel" className="flex flex-col gap-4">
      <div className="flex flex-col gap-2">
        <Label htmlFor={`${id}-folder`}>{t('code.working_directory')}</Label>
        <div className="flex gap-2">
          <Input
            id={`${id}-folder`}
            readOnly
            tabIndex={-1}
            value={directory ?? ''}
            title={directory}
            placeholder={t('code.folder_placeholder')}
            className="min-w-0 flex-1 text-ellipsis"
          />
          <Button type="button" variant="outline" onClick={onSelectFolder}>
            <FolderOpenIcon aria-hidden />
            {t('code.select_folder')}
          </Button>
        </div>
      </div>
      {!isLinux && terminals.length > 0 && (
        <div className="flex flex-col gap-2">
          <Label id={`${id}-terminal`}>{t('code.terminal')}</Label>
          <OptionSelect
            aria-labelledby={`${id}-terminal`}
            className="w-full"
            value={selectedTerminal}
            options={terminals.map((terminal) => ({ value: terminal.id, label: terminal.name }))}
            onValueChange={onSelectTerminal}
          />
        </div>
      )}
    </div>
  )
}
