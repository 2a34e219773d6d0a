import { createProviderId } from '@shared/data/provider'
import { useCallback } from 'react'

import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { useProviderActions, useProviders } from '@renderer/hooks/providers'
import { prepareEntityImageBytes } from '@renderer/services/images'
import { ipcApi } from '@renderer/services/ipcApi'

import type { ProviderEditorMode, ProviderEditorSubmit } from './submitValue'

/** Stores what the editor hands over, and answers the provider's id. */
export function useProviderEditorSubmit() {
  const { createProvider } = useProviders(undefined, { enabled: false })
  const { updateProviderById } = useProviderActions()
  const invalidate = useInvalidateCache()

  return useCallback(
    async (editor: ProviderEditorMode, value: ProviderEditorSubmit): Promise<string> => {
      const { mode: _mode, logo, ...fields } = value
      const recordLogo = logo && logo.kind !== 'image' ? { logo } : {}
      // Before anything is stored: a picture that can't be read would leave a provider behind with every attempt.
      const picture = logo?.kind === 'image' && (await prepareEntityImageBytes(logo.file))
      const id = editor.kind === 'edit' ? editor.provider.id : createProviderId(value.name)
      if (editor.kind === 'edit') await updateProviderById(id, { name: value.name, ...recordLogo })
      else await createProvider({ providerId: id, ...fields, ...recordLogo })
      if (picture)
        await ipcApi.request('provider.set_logo', { providerId: id, image: { kind: 'image', data: picture } })
      await invalidate(['/providers', `/providers/${id}`])
      return id
    },
    [createProvider, updateProviderById, invalidate],
  )
}
