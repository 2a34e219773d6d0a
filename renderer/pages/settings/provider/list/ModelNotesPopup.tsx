import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { createPopup, PanelButtons, type PopupComponentProps, UnsavedInput } from '@renderer/components/kit'
import { useProvider } from '@renderer/hooks/providers'
import { useFormDraft } from '@renderer/hooks/useFormDraft'
import { tellFailure } from '@renderer/services/tellFailure'

import { ProviderSettingsDrawer } from '../ProviderSettingsDrawer'
import { MarkdownEditor } from './MarkdownEditor'

type Props = PopupComponentProps<object> & { providerId: string }

/** What the user wants to remember of a service. */
function ModelNotes({ open, resolve, providerId }: Props) {
  const { t } = useTranslation()
  const { provider, updateProvider } = useProvider(providerId)
  const stored = provider?.settings.notes ?? ''
  // What is stored counts until the first letter is typed.
  const [{ draft }, setValues] = useFormDraft<{ draft?: string }>(`notes.${providerId}`, {})
  const [isSaving, setIsSaving] = useState(false)
  const close = () => resolve({})

  const save = async () => {
    setIsSaving(true)
    try {
      if (draft !== undefined) await updateProvider({ providerSettings: { notes: draft } })
      close()
    } catch (error) {
      tellFailure(error, 'blocks.edit.save.failed.label')
      setIsSaving(false)
    }
  }
  return (
    <ProviderSettingsDrawer
      open={open}
      onClose={close}
      title={t('settings.provider.notes.title')}
      contentClassName="sm:[--dialog-width:720px]"
      footer={<PanelButtons isBusy={isSaving} onSubmit={save} onCancel={close} />}
    >
      <UnsavedInput when={draft !== undefined && draft !== stored} />
      <MarkdownEditor
        value={draft ?? stored}
        onChange={(next) => setValues({ draft: next })}
        placeholder={t('settings.provider.notes.placeholder')}
        height="400px"
        autoFocus
      />
    </ProviderSettingsDrawer>
  )
}

export const ModelNotesPopup = createPopup<object, Props>(ModelNotes, { dismissResult: {} })
