import type { CreateMcpServer } from '@shared/data/mcp'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Form, FormDialog, UnsavedInput, useForm } from '@renderer/components/kit'
import { tellFailure } from '@renderer/services/tellFailure'

import { type McpServerFormValues, toMcpFormDefaultValues, toMcpServerFields } from '../serverForm'
import { ServerFields } from '../ServerFields'

interface AddServerDialogProps {
  onAdd: (server: CreateMcpServer) => Promise<void>
  onClose: () => void
}

/** The form of a new server. */
export function AddServerDialog({ onAdd, onClose }: AddServerDialogProps) {
  const { t } = useTranslation()
  const form = useForm<McpServerFormValues>({ defaultValues: toMcpFormDefaultValues({ type: 'stdio' }) })
  const [isAdding, setIsAdding] = useState(false)

  const add = async (values: McpServerFormValues) => {
    setIsAdding(true)
    try {
      const isFilled = (field: keyof McpServerFormValues) => Boolean(values[field])
      const fields = toMcpServerFields(values, isFilled)
      await onAdd({ ...fields, name: values.name.trim(), installSource: 'manual' })
    } catch (error) {
      tellFailure(error)
      setIsAdding(false)
    }
  }
  return (
    <Form {...form}>
      <FormDialog
        size="xl"
        className="max-h-[85vh]"
        title={t('settings.mcp.addServer.label')}
        submitLabel={t('common.add')}
        isBusy={isAdding}
        onSubmit={() => form.handleSubmit(add)()}
        onClose={onClose}
      >
        <UnsavedInput when={form.formState.isDirty} />
        <div className="relative -mx-1 flex min-h-0 flex-col gap-4 overflow-y-auto px-1">
          <ServerFields />
        </div>
      </FormDialog>
    </Form>
  )
}
