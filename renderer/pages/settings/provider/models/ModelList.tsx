import type { Model } from '@shared/data/model'
import { matchesPreset, type Provider } from '@shared/data/provider'
import { type ReactNode, useCallback, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { GroupedVirtualList } from '@renderer/components/grouped-list'
import { popup } from '@renderer/components/kit'
import { useModels } from '@renderer/hooks/models'
import { getProviderDisplayName } from '@renderer/hooks/providers'

import { useProviderMeta } from '../providerMeta'
import { EditModelDrawer } from './EditModelDrawer'
import { HealthCheckDrawer } from './health/HealthCheckDrawer'
import { useModelListHealth } from './health/ModelListHealthProvider'
import {
  calculateModelListDerivedState,
  groupModels,
  type ModelCapabilityFilter,
  UNGROUPED_MODEL_GROUP_KEY,
} from './modelFilters'
import { ModelListHeader } from './ModelListHeader'
import { ModelGroupRow, ModelListRow } from './ModelListRows'
import { ProviderModelAdd } from './ProviderModelAdd'
import { ProviderModelDownload } from './ProviderModelDownload'
import { ProviderModelPullReconcile } from './pull/ProviderModelPullReconcile'
import { useDefaultModelIds } from './useDefaultModelIds'
import { useModelDeletion } from './useModelDeletion'

interface ModelListProps {
  provider: Provider
  /** Counts how often the keys or the address have changed: then the list should be fetched. */
  modelPullGuideVersion?: number
  /** Stands above the models and scrolls along. */
  above: ReactNode
}

const column = 'mx-auto w-full max-w-180 px-6 @max-xl/settings:px-3'

/** The models of a provider in their groups. Thousands are no trouble: only those in sight are in the page. */
export function ModelList({ provider, modelPullGuideVersion = 0, above }: ModelListProps) {
  const { t } = useTranslation()
  const providerId = provider.id
  const { models, isLoading } = useModels({ providerId })
  const { isHealthChecking, modelStatusMap, openHealthCheck } = useModelListHealth()
  const { docsWebsite, modelsWebsite } = useProviderMeta(providerId)
  const defaultIds = useDefaultModelIds()
  const deleteModels = useModelDeletion()
  const [searchText, setSearchText] = useState('')
  const [filter, setFilter] = useState<ModelCapabilityFilter>('all')
  const [pendingIds, setPendingIds] = useState<ReadonlySet<string>>(new Set())
  const [editedId, setEditedId] = useState<string>()

  const state = useMemo(
    () => calculateModelListDerivedState({ models, searchText, selectedCapabilityFilter: filter }),
    [models, searchText, filter],
  )
  const groups = useMemo(
    () =>
      Object.entries(groupModels(state.filteredModels, searchText.trim() !== '', { preferModelGroup: true })),
    [state.filteredModels, searchText],
  )
  const expansion = useExpansion(searchText)
  const nameGroup = (group: string) => {
    if (group === UNGROUPED_MODEL_GROUP_KEY) return t('models.ungrouped')
    // The id of a provider of one's own says nothing.
    return group === providerId ? getProviderDisplayName(provider) : group
  }

  const remove = useCallback(
    async (doomed: readonly Model[], question: string) => {
      const isSure = await popup.confirm({
        title: question,
        content: t('settings.models.delete_confirm'),
        okText: t('common.delete'),
        okButtonProps: { danger: true },
        centered: true,
      })
      if (!isSure) return
      const ids = new Set<string>(doomed.map(({ id }) => id))
      setPendingIds((pending) => new Set([...pending, ...ids]))
      await deleteModels(doomed)
      setPendingIds((pending) => new Set([...pending].filter((id) => !ids.has(id))))
    },
    [deleteModels, t],
  )

  const toolbar = (
    <>
      <ProviderModelPullReconcile
        provider={provider}
        disabled={isHealthChecking}
        guideVersion={modelPullGuideVersion}
      />
      {matchesPreset(provider, 'ovms') ? (
        <ProviderModelDownload disabled={isHealthChecking} />
      ) : (
        <ProviderModelAdd provider={provider} disabled={isHealthChecking} />
      )}
    </>
  )
  return (
    <>
      <GroupedVirtualList
        data-ui="settings.model-list"
        header={
          <div className={column}>
            {above}
            <ModelListHeader
              isBusy={isHealthChecking}
              hasNoModels={state.hasNoModels}
              hasVisibleModels={state.hasVisibleModels}
              isLoading={isLoading}
              searchText={searchText}
              onSearchTextChange={setSearchText}
              filter={filter}
              onFilterChange={setFilter}
              typeCounts={state.capabilityModelCounts}
              groupsExpanded={expansion.isExpanded}
              onToggleGroups={expansion.toggleAll}
              docsWebsite={docsWebsite}
              modelsWebsite={modelsWebsite}
              onCheck={openHealthCheck}
              toolbar={toolbar}
            />
          </div>
        }
        groups={groups.map(([name, members]) => ({
          group: name,
          header: members,
          items: expansion.isOpen(name) ? members : NO_MODELS,
        }))}
        estimateItemSize={() => 44}
        estimateGroupHeaderSize={() => 36}
        renderGroupHeader={(members, name) => (
          <div className={column}>
            <ModelGroupRow
              name={nameGroup(name)}
              count={members.length}
              isOpen={expansion.isOpen(name)}
              disabled={isHealthChecking}
              onToggle={() => expansion.toggle(name)}
              onDelete={() =>
                void remove(
                  members,
                  t('settings.models.delete_group', { name: nameGroup(name), count: members.length }),
                )
              }
            />
          </div>
        )}
        renderItem={(model) => (
          <div className={column}>
            <ModelListRow
              model={model}
              provider={provider}
              status={modelStatusMap.get(model.id)}
              showId={state.duplicateModelNames.has(model.name)}
              isDefault={defaultIds.has(model.id)}
              disabled={isHealthChecking || pendingIds.has(model.id)}
              onEdit={() => setEditedId(model.id)}
              onDelete={() => void remove([model], t('settings.models.delete_one', { name: model.name }))}
            />
          </div>
        )}
      />
      <EditModelDrawer
        provider={provider}
        model={models.find(({ id }) => id === editedId)}
        onClose={() => setEditedId(undefined)}
      />
      <HealthCheckDrawer models={models} />
    </>
  )
}

const NO_MODELS: readonly Model[] = []

/** All groups are open or closed, but for those that the user has turned over since. */
function useExpansion(searchText: string) {
  const [state, setState] = useState({ isExpanded: true, others: new Set<string>() })
  const [lastSearch, setLastSearch] = useState(searchText)
  if (lastSearch !== searchText) {
    setLastSearch(searchText)
    // What is searched for must not hide in a closed group.
    if (searchText.trim() && !state.isExpanded) setState({ isExpanded: true, others: new Set() })
  }
  return {
    isExpanded: state.isExpanded,
    isOpen: (group: string) => state.isExpanded !== state.others.has(group),
    toggleAll: () => setState({ isExpanded: !state.isExpanded, others: new Set() }),
    toggle: (group: string) => {
      const others = new Set(state.others)
      if (!others.delete(group)) others.add(group)
      setState({ ...state, others })
    },
  }
}
