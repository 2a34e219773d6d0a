import { createProviderId } from '@shared/data/provider'
import { useCallback } from 'react'

import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { useProviderActions, useProviders } from '@renderer/hooks/providers'
import { prepareEntityImageBytes } from '@renderer/services/images'
import { ipcApi } from '@renderer/services/ipcApi'

import type { LogoEdit, ProviderEditorMode, ProviderEditorSubmit } from './submitValue'

/** Stores what the editor hands over, and answers the provider's id. */
export function useProviderEditorSubmit() {
  const { createProvider } = useProviders(undefined, { enabled: false })
  const { updateProviderById } = useProviderActions()
  const invalidate = useInvalidateCache()

  return useCallback(
    async (editor: ProviderEditorMode, value: ProviderEditorSubmit): Promise<string> => {
      const { mode: _mode, logo, ...fields } = value
      const recordLogo = logo && logo.kind !== 'image' ? { logo } : {}
      const id = editor.kind === 'edit' ? editor.provider.id : createProviderId(value.name)
      if (editor.kind === 'edit') await updateProviderById(id, { name: value.name, ...recordLogo })
      else await createProvider({ providerId: id, ...fields, ...recordLogo })
      await storePicture(id, logo)
      await invalidate(['/providers', `/providers/${id}`])
      return id
    },
    [createProvider, updateProviderById, invalidate],
  )
}

/** A picture belongs to a record that there is already. */
async function storePicture(providerId: string, logo: LogoEdit | undefined): Promise<void> {
  if (logo?.kind !== 'image') return
  const data = await prepareEntityImageBytes(logo.file)
  await ipcApi.request('provider.set_logo', { providerId, image: { kind: 'image', data } })
}
