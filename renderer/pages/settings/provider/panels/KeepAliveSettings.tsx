import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { EditableNumber } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'

import { useSaveProvider } from './useSaveProvider'

interface KeepAliveProps {
  providerId: string
  name: 'GPUStack' | 'LM Studio'
  /** Where the texts are. */
  i18nNs: 'gpustack' | 'lmstudio'
  toMinutes: (typed: number) => number
}

/** How long a server on the user's own machine keeps a model at hand. */
function KeepAliveSettings({ providerId, name, i18nNs, toMinutes }: KeepAliveProps) {
  const { t } = useTranslation()
  const { provider, save } = useSaveProvider(providerId)
  const stored = provider?.settings.keepAliveTime ?? 0
  const [draft, setDraft] = useState({ stored, minutes: stored })
  if (draft.stored !== stored) setDraft({ stored, minutes: stored })

  const commit = async () => {
    const { minutes } = draft
    if (minutes === stored) return
    const isSaved = await save(`save ${name} keep alive time`, {
      providerSettings: { keepAliveTime: minutes },
    })
    if (!isSaved) setDraft({ stored, minutes: stored })
  }
  return (
    <SettingRow
      data-ui={`settings.${i18nNs === 'gpustack' ? 'gpu-stack' : 'lm-studio'}-settings`}
      label={t(`${i18nNs}.keep_alive_time.title`)}
      help={t(`${i18nNs}.keep_alive_time.description`)}
    >
      {(field) => (
        <EditableNumber
          {...field}
          min={0}
          step={5}
          suffix={t(`${i18nNs}.keep_alive_time.placeholder`)}
          align="start"
          changeOnBlur={false}
          value={draft.minutes}
          className="w-36"
          onChange={(minutes) => setDraft({ stored, minutes: toMinutes(minutes ?? 0) })}
          onBlur={() => void commit()}
        />
      )}
    </SettingRow>
  )
}

export const GpuStackSettings = ({ providerId }: { providerId: string }) => (
  <KeepAliveSettings providerId={providerId} name="GPUStack" i18nNs="gpustack" toMinutes={(typed) => typed} />
)

export const LmStudioSettings = ({ providerId }: { providerId: string }) => (
  <KeepAliveSettings providerId={providerId} name="LM Studio" i18nNs="lmstudio" toMinutes={Math.floor} />
)
