import type { CreateMcpServer } from '@shared/data/mcp'
import { namedServers, safeValidateMcpConfig } from '@shared/data/mcp/config'
import { isRecord } from '@shared/utils/isRecord'
import type { TFunction } from 'i18next'
import { parse, type ParseError } from 'jsonc-parser'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { FormDialog, TextareaInput, UnsavedInput } from '@renderer/components/kit'
import { formatValidationError } from '@renderer/services/errors'
import { useSubmission } from '@renderer/hooks/useSubmission'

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
  const { isBusy, error, setError, submit } = useSubmission()

  const run = () => {
    const found = getServersFromJson(text, t)
    if (found.serversToAdd.length === 0) setError(found.error)
    else void submit(() => onImport(found.serversToAdd))
  }
  return (
    <FormDialog
      size="lg"
      title={t('settings.mcp.addServer.importFrom.json')}
      description={t('settings.mcp.addServer.importFrom.help')}
      submitLabel={t('common.add')}
      canSubmit={text.trim() !== ''}
      isBusy={isBusy}
      error={error}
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
        hasError={error !== undefined}
        className="max-h-80 min-h-40 font-mono text-xs"
        onValueChange={(value) => {
          setText(value)
          setError(undefined)
        }}
      />
    </FormDialog>
  )
}

/** They arrive switched off. What was pasted is logged nowhere: it may hold keys. */
export function getServersFromJson(
  text: string,
  t: TFunction,
): { serversToAdd: CreateMcpServer[]; error?: string } {
  const invalid = t('settings.mcp.addServer.importFrom.invalid')
  const value = readDocument(text.trim())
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

/** Documentations print what stands in the settings of editors: with comments, under another name, or only the part to add. */
function readDocument(text: string): unknown {
  const errors: ParseError[] = []
  const value: unknown = parse(text.startsWith('"') ? `{${text}}` : text, errors, {
    allowTrailingComma: true,
  })
  if (errors.length > 0) return undefined
  if (!isRecord(value) || 'mcpServers' in value) return value
  const servers = isRecord(value['servers']) ? value['servers'] : value
  return Object.values(servers).every(isServer) ? { mcpServers: servers } : value
}

const isServer = (value: unknown): boolean =>
  isRecord(value) &&
  ['command', 'url', 'baseUrl', 'serverUrl', 'httpUrl'].some((field) => typeof value[field] === 'string')
