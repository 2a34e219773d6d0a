import { parseUniqueModelId } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { useCallback, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { getProviderDisplayName, useProviderActions, useProviders } from '@renderer/hooks/providers'
import { useLatest } from '@renderer/hooks/useLatest'
import { tellFailure } from '@renderer/services/tellFailure'
import { useTabNavigate } from '@renderer/shell/tabs/useRoute'
import type { RouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch } from '@renderer/shell/tabs/useRoute'

import { ProviderSetting } from './detail/ProviderSetting'
import { ProviderEditorDrawer } from './editor/ProviderEditorDrawer'
import { isProviderPresetInstanceSource, type ProviderEditorMode } from './editor/submitValue'
import { useProviderEditorSubmit } from './editor/useProviderEditorSubmit'
import { ProviderList } from './list/ProviderList'
import type { ProviderActions } from './list/useProviderMenu'
import { confirmModelDeletion } from './models/confirmModelDeletion'
import { useModelErrorMessage } from './models/useModelDeletion'
import { useProviderDeepLinkImport } from './signIn/useProviderDeepLinkImport'

/** All model services, and one of them: "?id=" names it. */
export function ProviderSettingsPage() {
  const { t } = useTranslation()
  const { providers, isLoading, error, refetch } = useProviders()
  const { deleteProviderById } = useProviderActions()
  const getMessage = useModelErrorMessage()
  const wantedId = useRouteSearch(readId)
  const navigate = useTabNavigate()
  const [editor, setEditor] = useState<ProviderEditorMode>()
  /** Nothing can be asked there before it has models. */
  const [addedId, setAddedId] = useState<string>()
  const select = useCallback(
    (id: string) => navigate(`/settings/provider?id=${encodeURIComponent(id)}`),
    [navigate],
  )
  const linkedProvider = useRouteSearch(readLinkedProvider)
  useProviderDeepLinkImport(linkedProvider, (id) => (id ? select(id) : navigate('/settings/provider')))
  const submit = useProviderEditorSubmit()
  const selected = providers.find(({ id }) => id === wantedId) ?? providers[0]

  const remove = async (provider: Provider) => {
    try {
      const isSure = await confirmModelDeletion({
        title: t('common.delete_question', { name: getProviderDisplayName(provider) }),
        content: t('settings.provider.delete_confirm'),
        isDoomed: (id) => parseUniqueModelId(id).providerId === provider.id,
        isWhole: true,
      })
      if (!isSure) return
      await deleteProviderById(provider.id)
    } catch (failure) {
      tellFailure(new Error(getMessage(failure), { cause: failure }), 'common.delete_failed')
    }
  }
  const latest = useLatest({ remove, select })
  const actions = useMemo(
    (): ProviderActions => ({
      select: (id) => {
        setAddedId(undefined)
        latest.current.select(id)
      },
      edit: (provider) => setEditor({ kind: 'edit', provider }),
      duplicate: (source) => setEditor({ kind: 'duplicate', source }),
      remove: (provider) => void latest.current.remove(provider),
    }),
    [latest],
  )

  if (error) return <ReadFailure error={error} onRetry={refetch} />
  if (isLoading) return null
  return (
    <div className="flex h-full min-w-0">
      <ProviderList
        providers={providers}
        selectedId={selected?.id}
        actions={actions}
        onAdd={() => setEditor({ kind: 'create-custom' })}
      />
      {selected && (
        <ProviderSetting key={selected.id} providerId={selected.id} isJustAdded={selected.id === addedId} />
      )}
      {editor && (
        <ProviderEditorDrawer
          mode={editor}
          sources={providers.filter(isProviderPresetInstanceSource)}
          onSelectPreset={(source) => {
            // Who has not connected the known service yet wants that one, not a second account.
            if (source.isEnabled || source.apiKeys.length > 0) return setEditor({ kind: 'duplicate', source })
            setEditor(undefined)
            select(source.id)
          }}
          onSubmit={async (value) => {
            const id = await submit(editor, value)
            setEditor(undefined)
            if (editor.kind !== 'edit') setAddedId(id)
            select(id)
          }}
          onClose={() => setEditor(undefined)}
        />
      )}
    </div>
  )
}

const readId = ({ id }: RouteSearch) => id as string | undefined
const readLinkedProvider = ({ addProviderData }: RouteSearch) => addProviderData as string | undefined
