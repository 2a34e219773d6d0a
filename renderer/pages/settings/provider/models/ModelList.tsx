import { getRawModelId, type Model, parseUniqueModelId } from '@shared/data/model'
import { matchesPreset, type Provider } from '@shared/data/provider'
import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { GroupedVirtualList } from '@renderer/components/grouped-list'
import { prepareSearch } from '@renderer/components/model-picker/prepareSearch'
import { useModels } from '@renderer/hooks/models'
import { getProviderDisplayName } from '@renderer/hooks/providers'
import { useLatest } from '@renderer/hooks/useLatest'
import { telling } from '@renderer/services/tellFailure'
import type { RouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { confirmModelDeletion } from './confirmModelDeletion'
import { EditModelDrawer } from './EditModelDrawer'
import { getModelGroupName } from './groupNames'
import { HealthCheckDrawer } from './health/HealthCheckDrawer'
import { useModelListHealth, useModelListHealthRun } from './health/ModelListHealthProvider'
import {
  calculateModelListDerivedState,
  getSearchFields,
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
  /** What the service offers is shown without a press. */
  opensModelPull?: boolean
  /** Stands above the models and scrolls along. */
  above: ReactNode
}

const column = 'mx-auto w-full max-w-180 px-6 @max-xl/settings:px-3'

/** The models of a provider, with all that can be done with them. */
export function ModelList({
  provider,
  modelPullGuideVersion = 0,
  opensModelPull = false,
  above,
}: ModelListProps) {
  const { t } = useTranslation()
  const { models, isLoading } = useModels({ providerId: provider.id })
  const { isHealthChecking } = useModelListHealthRun()
  const deleteModels = useModelDeletion()
  const [pendingIds, setPendingIds] = useState<ReadonlySet<string>>(new Set())
  const [chosenId, setEditedId] = useState<string>()
  const navigate = useTabNavigate()
  /** A link may lead to one model. */
  const linkedId = useRouteSearch(readModel)
  const edited = models.find((model) =>
    chosenId ? model.id === chosenId : namesOf(model).includes(linkedId),
  )

  const remove = useMemo(
    () =>
      telling(async (doomed: readonly Model[], question: string) => {
        const ids = new Set<string>(doomed.map(({ id }) => id))
        const isSure = await confirmModelDeletion({
          title: question,
          content: t('settings.models.delete_confirm'),
          isDoomed: (id) => ids.has(id),
        })
        if (!isSure) return
        setPendingIds((pending) => new Set([...pending, ...ids]))
        await deleteModels(doomed)
        setPendingIds((pending) => new Set([...pending].filter((id) => !ids.has(id))))
      }, 'common.delete_failed'),
    [deleteModels, t],
  )

  return (
    <>
      <SearchedModels
        provider={provider}
        models={models}
        isLoading={isLoading}
        pendingIds={pendingIds}
        above={above}
        toolbar={
          <>
            <ProviderModelPullReconcile
              provider={provider}
              disabled={isHealthChecking}
              guideVersion={modelPullGuideVersion}
              opensAtOnce={opensModelPull}
            />
            {matchesPreset(provider, 'ovms') ? (
              <ProviderModelDownload disabled={isHealthChecking} />
            ) : (
              <ProviderModelAdd provider={provider} disabled={isHealthChecking} />
            )}
          </>
        }
        onEdit={setEditedId}
        onDelete={remove}
      />
      <EditModelDrawer
        provider={provider}
        model={edited}
        onClose={() => {
          setEditedId(undefined)
          if (linkedId) navigate(`/settings/provider?id=${encodeURIComponent(provider.id)}`)
        }}
      />
      <HealthCheckDrawer models={models} />
    </>
  )
}

/** Requests are recorded by the name that the service knows, those of agents by our own. */
const namesOf = (model: Model): (string | undefined)[] => [
  getRawModelId(model),
  parseUniqueModelId(model.id).modelId,
]

const readModel = ({ model }: RouteSearch) => model as string | undefined

interface SearchedModelsProps {
  provider: Provider
  models: readonly Model[]
  isLoading: boolean
  /** Those that are being deleted. */
  pendingIds: ReadonlySet<string>
  above: ReactNode
  toolbar: ReactNode
  onEdit: (modelId: string) => void
  onDelete: (models: readonly Model[], question: string) => Promise<unknown>
}

/**
 * The models in their groups, as far as they match. Thousands are no trouble: only those in sight are in the page, and a
 * letter draws nothing but this and the rows that it changes.
 */
function SearchedModels(props: SearchedModelsProps) {
  const { provider, models, isLoading, pendingIds, above, toolbar, onEdit, onDelete } = props
  const { t } = useTranslation()
  const { isHealthChecking, modelStatusMap, openHealthCheck } = useModelListHealth()
  const defaultIds = useDefaultModelIds()
  const [searchText, setSearchText] = useState('')
  const [filter, setFilter] = useState<ModelCapabilityFilter>('all')
  useEffect(() => prepareSearch(models, getSearchFields), [models])

  const state = useMemo(
    () => calculateModelListDerivedState({ models, searchText, selectedCapabilityFilter: filter }),
    [models, searchText, filter],
  )
  const groups = useMemo(
    () => groupModels(state.filteredModels, searchText.trim() !== '', { preferModelGroup: true }),
    [state.filteredModels, searchText],
  )
  const expansion = useExpansion(searchText)
  const nameGroup = (group: string) => {
    if (group === UNGROUPED_MODEL_GROUP_KEY) return t('models.ungrouped')
    // The id of a provider of one's own says nothing.
    return group === provider.id ? getProviderDisplayName(provider) : getModelGroupName(t, provider.id, group)
  }

  const latest = useLatest({
    toggle: expansion.toggle,
    deleteGroup: (group: string) => {
      const members = groups[group]!
      const question = { name: nameGroup(group), count: members.length }
      void onDelete(members, t('settings.models.delete_group', question))
    },
  })
  const toggleGroup = useCallback((group: string) => latest.current.toggle(group), [latest])
  const deleteGroup = useCallback((group: string) => latest.current.deleteGroup(group), [latest])
  const deleteModel = useCallback(
    (model: Model) => void onDelete([model], t('common.delete_question', { name: model.name })),
    [onDelete, t],
  )

  return (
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
            docsWebsite={provider.websites?.docs}
            modelsWebsite={provider.websites?.models}
            onCheck={openHealthCheck}
            toolbar={toolbar}
          />
        </div>
      }
      groups={Object.entries(groups).map(([name, members]) => ({
        group: name,
        header: members,
        items: expansion.isOpen(name) ? members : NO_MODELS,
      }))}
      hasExactSizes
      overscan={2}
      estimateItemSize={() => 44}
      estimateGroupHeaderSize={() => 36}
      renderGroupHeader={(members, group) => (
        <div className={column}>
          <ModelGroupRow
            group={group}
            name={nameGroup(group)}
            count={members.length}
            isOpen={expansion.isOpen(group)}
            disabled={isHealthChecking}
            onToggle={toggleGroup}
            onDelete={deleteGroup}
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
            onEdit={onEdit}
            onDelete={deleteModel}
          />
        </div>
      )}
    />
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
