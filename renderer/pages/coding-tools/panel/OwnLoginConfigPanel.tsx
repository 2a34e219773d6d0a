import type { CodeCli } from '@shared/data/preference'
import { useState } from 'react'

import { PageSidePanel, PanelButtons } from '@renderer/components/kit'
import { tellFailure } from '@renderer/services/tellFailure'

import { type ConfigBlob, sanitizeConfigBlob } from '../config/options'
import { isSameValue } from '../config/settings'
import { ToolConfigFields } from './ToolConfigFields'

interface OwnLoginConfigPanelProps {
  cliTool: CodeCli
  title: string
  config: ConfigBlob
  onSave: (config: ConfigBlob) => Promise<void>
  onClose: () => void
}

/** The tool's options for its own account. */
export function OwnLoginConfigPanel({ cliTool, title, config, onSave, onClose }: OwnLoginConfigPanelProps) {
  const [initial] = useState(() => sanitizeConfigBlob(cliTool, config))
  const [draft, setDraft] = useState(initial)
  const [isSaving, setIsSaving] = useState(false)

  const save = async () => {
    setIsSaving(true)
    try {
      await onSave(draft)
      onClose()
    } catch (error) {
      tellFailure(error, 'code.apply_failed')
    } finally {
      setIsSaving(false)
    }
  }
  return (
    <PageSidePanel
      open
      onClose={onClose}
      title={title}
      contentClassName="sm:[--dialog-width:480px]"
      footer={
        <PanelButtons
          canSubmit={!isSameValue(draft, initial)}
          isBusy={isSaving}
          onSubmit={save}
          onCancel={onClose}
        />
      }
    >
      <div className="pt-1 pr-3">
        <ToolConfigFields cliTool={cliTool} config={draft} onChange={setDraft} />
      </div>
    </PageSidePanel>
  )
}
