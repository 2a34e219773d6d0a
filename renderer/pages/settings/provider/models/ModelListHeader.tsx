import { ActivityIcon, ChevronsDownUpIcon, ChevronsUpDownIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { IconButton, NoResults, SearchInput } from '@renderer/components/kit'

import { ProviderHelpLink } from '../ProviderSettingsDrawer'
import type { ModelCapabilityFilter, ModelTypeCounts } from './modelFilters'
import { ModelTypeFilterTabs } from './ModelTypeFilterTabs'

interface ModelListHeaderProps {
  isBusy: boolean
  isLoading: boolean
  hasNoModels: boolean
  hasVisibleModels: boolean
  searchText: string
  onSearchTextChange: (text: string) => void
  filter: ModelCapabilityFilter
  onFilterChange: (filter: ModelCapabilityFilter) => void
  typeCounts: ModelTypeCounts
  groupsExpanded: boolean
  onToggleGroups: () => void
  docsWebsite: string | undefined
  modelsWebsite: string | undefined
  onCheck: () => void
  toolbar: ReactNode
}

export function ModelListHeader(props: ModelListHeaderProps) {
  const { isBusy, isLoading, hasNoModels, hasVisibleModels, docsWebsite, modelsWebsite, toolbar } = props
  const { t } = useTranslation()
  const Chevrons = props.groupsExpanded ? ChevronsDownUpIcon : ChevronsUpDownIcon
  const groupsLabel = t(props.groupsExpanded ? 'settings.models.collapse_all' : 'settings.models.expand_all')
  const checkLabel = t('settings.models.check.button_caption')
  return (
    <div className="flex flex-col gap-2.5 pt-7 pb-2">
      <div className="flex min-h-8 flex-wrap items-center justify-between gap-2 pl-4">
        <h2 className="text-xs text-muted-foreground">
          {t('settings.models.title')}{' '}
          {!hasNoModels && <span className="ml-1 tabular-nums">{props.typeCounts.all}</span>}
        </h2>
        <div className="flex flex-wrap items-center gap-1.5">
          {!hasNoModels && (
            <>
              <IconButton label={groupsLabel} onClick={props.onToggleGroups}>
                <Chevrons aria-hidden />
              </IconButton>
              <IconButton label={checkLabel} disabled={!hasVisibleModels} onClick={props.onCheck}>
                <ActivityIcon aria-hidden />
              </IconButton>
            </>
          )}
          {toolbar}
        </div>
      </div>
      {hasNoModels ? (
        !isLoading && (
          <div className="rounded-xl border border-dashed px-6 py-8 text-center text-sm text-pretty text-muted-foreground">
            {t('settings.models.none')}
          </div>
        )
      ) : (
        <>
          <SearchInput
            size="sm"
            disabled={isBusy}
            value={props.searchText}
            placeholder={t('models.search_placeholder')}
            onValueChange={props.onSearchTextChange}
          />
          <ModelTypeFilterTabs
            value={props.filter}
            counts={props.typeCounts}
            onValueChange={props.onFilterChange}
          />
          {!hasVisibleModels && (
            <p className="px-4 py-6 text-center text-sm text-muted-foreground">
              <NoResults text={t('models.no_matches')} />
            </p>
          )}
        </>
      )}
      {(docsWebsite || modelsWebsite) && hasNoModels && (
        <div className="flex justify-center gap-4">
          {docsWebsite && (
            <ProviderHelpLink href={docsWebsite}>{t('settings.models.docs_website')}</ProviderHelpLink>
          )}
          {modelsWebsite && (
            <ProviderHelpLink href={modelsWebsite}>{t('settings.models.models_website')}</ProviderHelpLink>
          )}
        </div>
      )}
    </div>
  )
}
