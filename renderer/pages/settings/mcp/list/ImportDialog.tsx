import type { CreateMcpServer } from '@shared/data/mcp'
import { namedServers, safeValidateMcpConfig } from '@shared/data/mcp/config'
import { parseJSON } from '@shared/utils/parseJson'
import type { TFunction } from 'i18next'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { FormDialog, TextareaInput, UnsavedInput } from '@renderer/components/kit'
import { formatErrorMessage, formatValidationError } from '@renderer/services/errors'

interface ImportDialogProps {
  onImport: (servers: CreateMcpServer[]) => Promise<void>
  onClose: () => void
}

const EXAMPLE = `{
  "mcpServers": {
    "fetch": {
      "command": "uvx",
      "args": ["mcp-server-fetch"]
    }
  }
}`

/** Takes the servers of a document, as documentations print it. */
export function ImportDialog({ onImport, onClose }: ImportDialogProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const [fault, setFault] = useState<string>()
  const [isImporting, setIsImporting] = useState(false)

  const run = async () => {
    const { serversToAdd, error } = getServersFromJson(text, t)
    setFault(error)
    if (serversToAdd.length === 0) return
    setIsImporting(true)
    try {
      await onImport(serversToAdd)
    } catch (failure) {
      setFault(formatErrorMessage(failure))
      setIsImporting(false)
    }
  }
  return (
    <FormDialog
      size="lg"
      title={t('settings.mcp.addServer.importFrom.json')}
      description={t('settings.mcp.addServer.importFrom.help')}
      submitLabel={t('common.add')}
      canSubmit={text.trim() !== ''}
      isBusy={isImporting}
      onSubmit={run}
      onClose={onClose}
    >
      <UnsavedInput when={text !== ''} />
      <TextareaInput
        value={text}
        spellCheck={false}
        wrap="off"
        autoFocus
        placeholder={EXAMPLE}
        aria-label={t('settings.mcp.addServer.importFrom.json')}
        hasError={fault !== undefined}
        className="max-h-80 min-h-40 font-mono text-xs"
        onValueChange={(value) => {
          setText(value)
          setFault(undefined)
        }}
      />
      {fault && (
        <p role="alert" className="text-sm text-destructive">
          {fault}
        </p>
      )}
    </FormDialog>
  )
}

/** They arrive switched off. What was pasted is logged nowhere: it may hold keys. */
export function getServersFromJson(
  text: string,
  t: TFunction,
): { serversToAdd: CreateMcpServer[]; error?: string } {
  const invalid = t('settings.mcp.addServer.importFrom.invalid')
  const value = parseJSON(text.trim())
  if (value === undefined) return { serversToAdd: [], error: invalid }
  const config = safeValidateMcpConfig(value)
  if (!config.success) return { serversToAdd: [], error: formatValidationError(config.error, invalid) }
  const servers = namedServers(config.data).map((server): CreateMcpServer => ({
    ...server,
    installSource: 'manual',
    isActive: false,
  }))
  return servers.length > 0 ? { serversToAdd: servers } : { serversToAdd: [], error: invalid }
}
