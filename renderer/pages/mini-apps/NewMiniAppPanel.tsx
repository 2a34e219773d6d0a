import { type MiniApp, MiniAppUrlSchema } from '@shared/data/miniApp'
import { type FormEvent, useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  FileButton,
  Input,
  Label,
  PageSidePanel,
  PanelButtons,
  toast,
  UnsavedInput,
  uuid,
} from '@renderer/components/kit'
import { MiniAppIcon } from '@renderer/components/mini-app'
import { useMiniApps } from '@renderer/hooks/miniApps'
import { checkEntityImageSize, prepareEntityImageBytes } from '@renderer/services/images'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'
import { toWebAddress } from '@renderer/services/webAddress'

interface NewMiniAppPanelProps {
  /** The app that is edited; absent: a new one. */
  app?: MiniApp
  onClose: () => void
}

/** Adds a web address to the mini apps, or changes one that was added. */
export function NewMiniAppPanel({ app, onClose }: NewMiniAppPanelProps) {
  const { t } = useTranslation()
  const { createCustomMiniApp, updateCustomMiniApp, refreshCustomMiniApp } = useMiniApps()
  const formId = useId()
  const [name, setName] = useState(app?.name ?? '')
  const [url, setUrl] = useState(app?.url ?? '')
  const [logo, setLogo] = useState<{ file: File; preview: string }>()
  const [isSubmitting, setIsSubmitting] = useState(false)
  useEffect(() => () => URL.revokeObjectURL(logo?.preview ?? ''), [logo])

  const takeLogo = (file: File) => {
    const refusal = checkEntityImageSize(file)
    if (refusal) toast.error(refusal)
    else setLogo({ file, preview: URL.createObjectURL(file) })
  }

  const saveLogo = async (appId: string, file: File) => {
    const data = await prepareEntityImageBytes(file)
    await ipcApi.request('mini_app.set_logo', { appId, image: { kind: 'image', data } })
    await refreshCustomMiniApp(appId)
  }

  const handleSubmit = async () => {
    const address = toWebAddress(url)
    if (!MiniAppUrlSchema.safeParse(address).success) {
      toast.error(t('settings.miniApps.custom.url_invalid'))
      return
    }
    setIsSubmitting(true)
    const appId = app?.appId ?? uuid()
    const fields = { name: name.trim(), url: address }
    try {
      if (app) await updateCustomMiniApp(appId, fields)
      else await createCustomMiniApp({ appId, ...fields, logo: { kind: 'key', key: 'application' } })
    } catch (error) {
      tellFailure(error, 'settings.miniApps.custom.save_error', 'Failed to save custom mini app:')
      setIsSubmitting(false)
      return
    }
    try {
      if (logo) await saveLogo(appId, logo.file)
      toast.success(t('settings.miniApps.custom.save_success'))
    } catch (error) {
      tellFailure(error, 'settings.miniApps.custom.logo_upload_error', 'Failed to set custom mini app logo:')
    }
    onClose()
  }

  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (!isSubmitting) void handleSubmit()
  }
  return (
    <PageSidePanel
      open
      onClose={onClose}
      title={t(app ? 'settings.miniApps.custom.edit' : 'settings.miniApps.custom.add')}
      footer={
        <PanelButtons
          form={formId}
          canSubmit={Boolean(name.trim() && url.trim())}
          isBusy={isSubmitting}
          onCancel={onClose}
        />
      }
    >
      <form id={formId} className="flex flex-col gap-4 pr-3" onSubmit={submit}>
        <UnsavedInput when={name !== (app?.name ?? '') || url !== (app?.url ?? '')} />
        <Label className="flex flex-col items-start gap-1.5">
          {t('settings.miniApps.custom.name')}
          <Input autoFocus value={name} onChange={(event) => setName(event.target.value)} />
        </Label>
        <Label className="flex flex-col items-start gap-1.5">
          {t('settings.miniApps.custom.url')}
          <Input
            value={url}
            placeholder="https://"
            spellCheck={false}
            onChange={(event) => setUrl(event.target.value)}
          />
        </Label>
        <div className="flex items-center gap-3">
          <MiniAppIcon
            app={{ name, logo: app?.logo ?? 'application', logoSrc: logo?.preview ?? app?.logoSrc }}
            size={48}
          />
          <FileButton label={t('settings.miniApps.custom.logo')} accept="image/*" onFile={takeLogo} />
        </div>
      </form>
    </PageSidePanel>
  )
}
