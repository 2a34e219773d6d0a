import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Alert,
  Badge,
  Button,
  Checkbox,
  DotsLoader,
  DynamicVirtualList,
  ModelAvatar,
  NoResults,
  SearchInput,
  UnsavedInput,
} from '@renderer/components/kit'
import { formatList } from '@renderer/i18n/formats'

import { ProviderSettingsDrawer } from '../../ProviderSettingsDrawer'
import {
  applyModelFilters,
  filterProviderSettingModelsByKeywords,
  getCapabilityModelCounts,
  type ModelCapabilityFilter,
} from '../modelFilters'
import { ModelTagsWithLabel } from '../ModelListRows'
import { type ExtraTab, ModelTypeFilterTabs } from '../ModelTypeFilterTabs'
import { useModelErrorMessage } from '../useModelDeletion'
import type { useProviderModelPullReconcile } from './useProviderModelPullReconcile'

type Tab = ModelCapabilityFilter | 'stale'

interface ModelListSyncDrawerProps {
  provider: Provider
  pull: ReturnType<typeof useProviderModelPullReconcile>
}

/** All that a service offers, with a tick at what the user has. Nothing changes before the button is pressed. */
export function ModelListSyncDrawer({ provider, pull }: ModelListSyncDrawerProps) {
  const { t } = useTranslation()
  const getMessage = useModelErrorMessage()
  const { allModels, localModels, defaultModelIds, staleModelIds, isLoadingModels, loadErrorMessage } = pull
  const [searchText, setSearchText] = useState('')
  const [tab, setTab] = useState<Tab>('all')
  /** Those whose tick differs from what is stored. */
  const [changedIds, setChangedIds] = useState<ReadonlySet<string>>(new Set())
  const [failure, setFailure] = useState<string>()

  const localIds = useMemo(() => new Set(localModels.map(({ id }) => id)), [localModels])
  const models = useMemo(() => {
    const offered = new Set(allModels.map(({ id }) => id))
    // A stored model may have another name by now.
    const stored = new Map(localModels.map((model) => [model.id, model]))
    return [
      ...localModels.filter(({ id }) => !offered.has(id)),
      ...allModels.map((model) => stored.get(model.id) ?? model),
    ]
  }, [allModels, localModels])
  const found = useMemo(() => filterProviderSettingModelsByKeywords(searchText, models), [searchText, models])
  const counts = useMemo(() => getCapabilityModelCounts(found), [found])
  const shown = useMemo(
    () =>
      tab === 'stale' ? found.filter(({ id }) => staleModelIds.has(id)) : applyModelFilters(found, '', tab),
    [found, tab, staleModelIds],
  )

  const isTicked = ({ id }: Model) => localIds.has(id) !== changedIds.has(id)
  const setTicks = (ticked: readonly Model[], isOn: boolean) => {
    const next = new Set(changedIds)
    for (const { id } of ticked) {
      if (defaultModelIds.has(id)) continue
      if (localIds.has(id) === isOn) next.delete(id)
      else next.add(id)
    }
    setChangedIds(next)
  }
  const added = models.filter(({ id }) => changedIds.has(id) && !localIds.has(id))
  const removed = models.filter(({ id }) => changedIds.has(id) && localIds.has(id))

  const run = async (change: () => Promise<unknown>) => {
    setFailure(undefined)
    try {
      await change()
      return true
    } catch (error) {
      setFailure(getMessage(error))
      return false
    }
  }
  const apply = async () => {
    const isDone = await run(async () => {
      if (added.length) await pull.addModels(added)
      if (removed.length) await pull.removeModels(new Set(removed.map(({ id }) => id)))
    })
    if (!isDone) return
    setChangedIds(new Set())
    pull.closePullReconcile()
  }

  const staleTabs: ExtraTab<Tab>[] = staleModelIds.size
    ? [
        {
          value: 'stale',
          label: t('settings.models.pull.stale'),
          count: staleModelIds.size,
          destructive: true,
        },
      ]
    : []
  const areAllTicked = shown.length > 0 && shown.every(isTicked)
  return (
    <ProviderSettingsDrawer
      open
      onClose={pull.closePullReconcile}
      title={t('settings.models.pull.title')}
      contentClassName="sm:[--dialog-width:560px]"
      bodyClassName="flex flex-col overflow-hidden px-4 pb-0"
      footer={
        <div className="flex items-center justify-end gap-3">
          <span className="mr-auto text-xs text-muted-foreground">
            {formatList([
              ...(added.length ? [t('settings.models.pull.to_add', { count: added.length })] : []),
              ...(removed.length ? [t('settings.models.pull.to_remove', { count: removed.length })] : []),
            ])}
          </span>
          <Button variant="outline" onClick={pull.closePullReconcile}>
            {t('common.cancel')}
          </Button>
          <Button
            disabled={changedIds.size === 0}
            loading={pull.isApplyingPullReconcile}
            onClick={() => void apply()}
          >
            {t('common.save')}
          </Button>
        </div>
      }
    >
      <div className="flex h-full min-h-0 flex-col gap-2.5">
        <UnsavedInput when={changedIds.size > 0} />
        {loadErrorMessage && (
          <Alert
            type="error"
            showIcon
            message={t('settings.models.pull.failed')}
            description={loadErrorMessage}
            action={
              <Button size="xs" variant="outline" onClick={() => void pull.reloadModels()}>
                {t('common.retry')}
              </Button>
            }
          />
        )}
        {failure && <Alert type="error" showIcon message={failure} />}
        {isLoadingModels ? (
          <div className="flex flex-1 items-center justify-center">
            <DotsLoader size={6} />
          </div>
        ) : loadErrorMessage && models.length === 0 ? null : (
          <>
            <SearchInput
              size="sm"
              autoFocus
              value={searchText}
              placeholder={t('models.search_placeholder')}
              onValueChange={setSearchText}
            />
            <ModelTypeFilterTabs value={tab} counts={counts} extraTabs={staleTabs} onValueChange={setTab} />
            <div className="flex h-8 shrink-0 items-center justify-between gap-2 px-2">
              <label className="flex items-center gap-2.5 text-xs text-muted-foreground">
                <Checkbox
                  checked={areAllTicked || (shown.some(isTicked) && 'indeterminate')}
                  disabled={shown.length === 0}
                  onCheckedChange={() => setTicks(shown, !areAllTicked)}
                />
                {t('settings.models.pull.all_shown', { count: shown.length })}
              </label>
              {tab === 'stale' && (
                <Button
                  variant="outline"
                  size="xs"
                  onClick={() =>
                    void run(async () => {
                      await pull.cleanStaleModels()
                      setTab('all')
                    })
                  }
                >
                  {t('settings.models.pull.clean_stale')}
                </Button>
              )}
            </div>
            {shown.length === 0 && (
              <p className="py-6 text-center text-sm text-muted-foreground">
                {models.length ? (
                  <NoResults text={t('models.no_matches')} />
                ) : (
                  t('settings.models.pull.empty')
                )}
              </p>
            )}
            <DynamicVirtualList
              list={shown}
              getItemKey={(index) => shown[index]!.id}
              estimateSize={() => 40}
              className="min-h-0 flex-1"
            >
              {(model) => (
                <SyncRow
                  model={model}
                  provider={provider}
                  isTicked={isTicked(model)}
                  isDefault={defaultModelIds.has(model.id)}
                  isStale={staleModelIds.has(model.id)}
                  onTick={(isOn) => setTicks([model], isOn)}
                />
              )}
            </DynamicVirtualList>
          </>
        )}
      </div>
    </ProviderSettingsDrawer>
  )
}

interface SyncRowProps {
  model: Model
  provider: Provider
  isTicked: boolean
  isDefault: boolean
  isStale: boolean
  onTick: (isOn: boolean) => void
}

function SyncRow({ model, provider, isTicked, isDefault, isStale, onTick }: SyncRowProps) {
  const { t } = useTranslation()
  return (
    <label
      className="flex h-10 items-center gap-2.5 rounded-lg px-2 text-sm hover:bg-accent/60"
      title={isDefault ? t('settings.models.delete_in_use_default') : model.apiModelId}
    >
      <Checkbox checked={isTicked} disabled={isDefault} onCheckedChange={(isOn) => onTick(isOn === true)} />
      <ModelGlyph model={model} />
      <span className="min-w-0 flex-1 truncate">{model.name}</span>
      {isDefault && <Badge variant="secondary">{t('settings.models.quick_assistant_default_tag')}</Badge>}
      {isStale && <Badge variant="secondary">{t('settings.models.pull.stale')}</Badge>}
      <ModelTagsWithLabel model={model} provider={provider} size={9} style={{ flexWrap: 'nowrap' }} />
    </label>
  )
}

const ModelGlyph = ({ model }: { model: Model }) => (
  <span data-ui="settings.model-sync-preview-panel" className="flex">
    <ModelAvatar model={model} size={26} className="rounded-full border border-border" />
  </span>
)
