import type { ProviderImport } from '@shared/ipc/providerImport'
import { useTranslation } from 'react-i18next'

import { popup, toast } from '@renderer/components/kit'
import { getProviderDisplayName } from '@renderer/hooks/providers'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { useLinkQuestion } from '../../useLinkQuestion'

/**
 * Asks whether a provider may be added that a link has brought; `requestId` is where the main process keeps it.
 * `onSelectProvider` hears which one was added, or of nothing, and takes the id out of the page's address.
 */
export function useProviderDeepLinkImport(
  requestId: string | undefined,
  onSelectProvider: (providerId?: string) => void,
): void {
  const { t } = useTranslation()

  const importProvider = async (id: string): Promise<string | undefined> => {
    const linked = await ipcApi.request('provider_import.get', { requestId: id })
    if (!linked) throw new Error('The link holds no provider')
    const { providerId, name, isNew } = linked
    const provider = getProviderDisplayName({ id: providerId, name })
    const isSure = await popup.confirm({
      title: t(`settings.provider.link.${isNew ? 'add' : 'add_key'}`, { provider }),
      content: <LinkedProvider {...linked} />,
      okText: t('common.add'),
      centered: true,
      isUnasked: true,
    })
    await ipcApi.request(`provider_import.${isSure ? 'accept' : 'decline'}`, { requestId: id })
    if (!isSure) return undefined
    toast.success(t('settings.models.provider_key_added', { provider }))
    return providerId
  }
  const ask = (id: string) =>
    importProvider(id).catch((error: unknown) => {
      tellFailure(
        error,
        'settings.models.provider_key_add_failed_by_invalid_data',
        'Failed to import provider deep link data',
      )
      return undefined
    })
  useLinkQuestion(requestId, ask, onSelectProvider)
}

function LinkedProvider({ address, movesKeys, formerAddress, maskedKey }: ProviderImport) {
  const { t } = useTranslation()
  return (
    <div className="flex flex-col gap-2">
      <p>{t('settings.provider.link.question')}</p>
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-foreground">
        <dt>{t('settings.provider.link.key')}</dt>
        <dd className="font-mono">{maskedKey}</dd>
        <dt>{t('settings.provider.api_host')}</dt>
        <dd className="font-mono break-all">{address}</dd>
      </dl>
      {movesKeys && (
        <p className="font-medium break-words text-foreground">
          {formerAddress && <>{t('settings.provider.link.former', { formerAddress })} </>}
          {t('settings.provider.link.moves', { address })}
        </p>
      )}
    </div>
  )
}
