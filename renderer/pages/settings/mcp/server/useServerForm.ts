import { isDataApiNotFoundError } from '@shared/data/api/errors'
import type { McpServerRecord } from '@shared/data/mcp'
import { useEffect, useEffectEvent } from 'react'
import { useTranslation } from 'react-i18next'

import { popup, toast, useForm } from '@renderer/components/kit'
import { useSetting } from '@renderer/components/settings'
import { useMcpRuntimeStatus, useMcpServerMutations } from '@renderer/hooks/mcpServers'
import { useWhenLeft } from '@renderer/hooks/useWhenLeft'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { isDeepEqual } from '@renderer/services/shareStructure'

import {
  isStartField,
  type McpServerFormValues,
  toMcpFormDefaultValues,
  toMcpServerFields,
} from '../serverForm'
import { useServerActions } from '../useServerActions'

const logger = loggerService.withContext('McpSettings')

type Field = keyof McpServerFormValues

/**
 * The form of one server. Only its button stores what the server starts with: who leaves without it is asked, and a
 * window that closes over the form has it again at the next opening. All else is stored when the person goes on.
 */
export function useServerForm(server: McpServerRecord) {
  const { t } = useTranslation()
  const { updateMcpServer } = useMcpServerMutations()
  const { connectServer } = useServerActions()
  const { state } = useMcpRuntimeStatus(server)
  const [unsavedEdits, storeUnsavedEdits] = useSetting('feature.mcp.unsaved_edits')
  const form = useForm<McpServerFormValues>({ defaultValues: toMcpFormDefaultValues(server) })
  const { dirtyFields, isSubmitting } = form.formState

  const tell = (error: unknown, title = t('settings.mcp.updateError')) => {
    if (isDataApiNotFoundError(error)) return // It was left because it is deleted.
    logger.error('Failed to save MCP server settings:', error)
    void popup.error({ title, content: formatErrorMessage(error), centered: true })
  }

  const save = async (values: McpServerFormValues) => {
    let isStored = false
    try {
      const fields = toMcpServerFields(values, (field) => Boolean(dirtyFields[field]))
      form.reset(toMcpFormDefaultValues(await updateMcpServer(server.id, fields)))
      isStored = true
      if (server.isActive) await ipcApi.request('mcp.server.restart', { serverId: server.id })
      void toast.success(t('settings.mcp.updateSuccess'))
    } catch (error) {
      tell(error, isStored ? t('settings.mcp.startError') : undefined)
    }
  }

  /** What would change the record. */
  const findEdits = (): Field[] => {
    if (isSubmitting) return []
    const values = form.getValues()
    const stored = toMcpFormDefaultValues(server)
    return (Object.keys(stored) as Field[]).filter((field) => {
      const read = (from: McpServerFormValues) => toMcpServerFields(from, (other) => other === field)
      return dirtyFields[field] && !isDeepEqual(read(values), read(stored))
    })
  }

  const hasUnsavedStart = () => findEdits().some(isStartField)

  useWhenLeft((isWindowClosing) => {
    const edits = findEdits()
    const values = form.getValues()
    const unsaved = edits.filter(isStartField).map((field) => [field, values[field]])
    if (unsaved.length > 0) {
      if (!isWindowClosing) return // The person was asked, and has dropped everything.
      void storeUnsavedEdits({ ...unsavedEdits, [server.id]: Object.fromEntries(unsaved) })
    }
    // No server can do without its name.
    const others = edits.filter((field) => !isStartField(field) && (field !== 'name' || values.name.trim()))
    if (others.length === 0) return
    updateMcpServer(
      server.id,
      toMcpServerFields(values, (field) => others.includes(field)),
    ).then(() => {
      // Its tools are named after it.
      if (others.includes('name') && state === 'connected') connectServer(server.id)
    }, tell)
  })

  const bringBack = useEffectEvent(() => {
    const { [server.id]: edits, ...others } = unsavedEdits
    if (!edits) return
    form.reset({ ...form.getValues(), ...edits }, { keepDefaultValues: true })
    void storeUnsavedEdits(others)
  })
  useEffect(() => bringBack(), [])

  return { form, hasUnsavedStart, submit: () => form.handleSubmit(save)() }
}
