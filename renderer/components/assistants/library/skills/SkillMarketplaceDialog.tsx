import type { Skill } from '@shared/data/skill'
import type { SkillSearchResult } from '@shared/ipc/skills'
import { CheckIcon, DownloadIcon, StarIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useSkillInstall, useSkillSearch } from '@renderer/hooks/skills'
import { formatCount, labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogTitle,
  DynamicVirtualList,
  EmptyState,
  SearchInput,
  Spinner,
  toast,
} from '../../../kit'
import { isSameSkill } from './isSameSkill'

interface SkillMarketplaceDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  installed: readonly Skill[]
}

/** Finds skills that others share, and installs them. */
export function SkillMarketplaceDialog({ open, onOpenChange, installed }: SkillMarketplaceDialogProps) {
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        size="xl"
        data-ui="resource-catalog.skill-marketplace-dialog"
        className="flex h-[min(38rem,calc(100%-2rem))] flex-col gap-4 overflow-hidden px-0 pb-0"
      >
        <div className="flex flex-col gap-1.5 px-6">
          <DialogTitle>{t('library.skill_add.online_search')}</DialogTitle>
          <DialogDescription>{t('library.skill_marketplace.help')}</DialogDescription>
        </div>
        <SkillSearch installed={installed} />
      </DialogContent>
    </Dialog>
  )
}

function SkillSearch({ installed }: Pick<SkillMarketplaceDialogProps, 'installed'>) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  const search = useSkillSearch(query)
  const { install, isInstalling } = useSkillInstall()
  const start = async ({ installSource }: SkillSearchResult) => {
    try {
      const { name } = await install(installSource)
      toast.success(t('settings.skills.installSuccess', { name }))
    } catch (error) {
      tellFailure(error)
    }
  }
  return (
    <>
      <div className="px-6">
        <SearchInput autoFocus value={query} placeholder={t('common.search')} onValueChange={setQuery} />
      </div>
      <div aria-live="polite" aria-busy={search.isSearching} className="flex min-h-0 flex-1 flex-col">
        <SkillSearchBody
          query={query}
          {...search}
          isInstalled={(result) => installed.some((skill) => isSameSkill(skill, result))}
          isInstalling={isInstalling}
          onInstall={(result) => void start(result)}
        />
      </div>
    </>
  )
}

interface SkillSearchBodyProps extends Omit<ReturnType<typeof useSkillSearch>, 'retry'> {
  query: string
  retry: () => void
  isInstalled: (result: SkillSearchResult) => boolean
  isInstalling: (installSource: string) => boolean
  onInstall: (result: SkillSearchResult) => void
}

function SkillSearchBody({
  query,
  results,
  isSearching,
  error,
  retry,
  isInstalled,
  isInstalling,
  onInstall,
}: SkillSearchBodyProps) {
  const { t } = useTranslation()
  if (!query.trim()) {
    return (
      <EmptyState
        preset="no-resource"
        title={t('library.skill_marketplace.empty_title')}
        description={t('library.skill_marketplace.empty_description')}
      />
    )
  }
  if (isSearching) {
    return (
      <div className="flex flex-1 items-center justify-center text-sm text-muted-foreground">
        <Spinner text={t('common.loading')} />
      </div>
    )
  }
  if (error) {
    return (
      <EmptyState
        preset="no-result"
        title={t('common.error')}
        description={t('library.skill_marketplace.search_failed_description')}
        actionLabel={t('common.retry')}
        onAction={retry}
      />
    )
  }
  if (!results.length) {
    return (
      <EmptyState
        preset="no-result"
        title={t('library.skill_marketplace.no_results_title')}
        description={t('library.skill_marketplace.no_results_description')}
      />
    )
  }
  return (
    <DynamicVirtualList
      role="list"
      list={results}
      estimateSize={() => 76}
      overscan={6}
      getItemKey={(index) => `${results[index]!.sourceRegistry}:${results[index]!.slug}`}
      className="px-4 pb-4"
    >
      {(result) => (
        <SkillSearchResultRow
          result={result}
          isInstalled={isInstalled(result)}
          isInstalling={isInstalling(result.installSource)}
          onInstall={() => onInstall(result)}
        />
      )}
    </DynamicVirtualList>
  )
}

interface SkillSearchResultRowProps {
  result: SkillSearchResult
  isInstalled: boolean
  isInstalling: boolean
  onInstall: () => void
}

function SkillSearchResultRow({ result, isInstalled, isInstalling, onInstall }: SkillSearchResultRowProps) {
  const { t } = useTranslation()
  const { name, description, author, stars, downloads, sourceRegistry, sourceUrl } = result
  return (
    <div role="listitem" className="flex items-center gap-4 rounded-lg px-2 py-2.5 hover:bg-accent/50">
      <div className="min-w-0 flex-1">
        <p className="truncate text-sm font-medium" title={name}>
          {name}
        </p>
        {description && (
          <p className="line-clamp-2 text-xs text-muted-foreground" title={description}>
            {description}
          </p>
        )}
        <p className="flex min-w-0 items-center gap-2.5 pt-0.5 text-xs text-foreground-tertiary">
          {author && <span className="truncate">{author}</span>}
          {stars > 0 && (
            <span className="flex items-center gap-1">
              <StarIcon aria-hidden size={12} />
              {formatCount(stars)}
            </span>
          )}
          {downloads > 0 && (
            <span className="flex items-center gap-1">
              <DownloadIcon aria-hidden size={12} />
              {formatCount(downloads)}
            </span>
          )}
          {sourceUrl ? (
            <a
              href={sourceUrl}
              target="_blank"
              rel="noreferrer"
              className="truncate underline-offset-2 hover:text-foreground hover:underline"
            >
              {sourceRegistry}
            </a>
          ) : (
            <span className="truncate">{sourceRegistry}</span>
          )}
        </p>
      </div>
      {isInstalled ? (
        <span className="flex items-center gap-1.5 px-3 text-sm text-muted-foreground">
          <CheckIcon aria-hidden size={16} className="text-success" />
          {t('library.skill_marketplace.installed')}
        </span>
      ) : (
        <Button
          variant="outline"
          size="sm"
          loading={isInstalling}
          aria-label={labelled(t('library.skill_marketplace.install'), name)}
          onClick={onInstall}
        >
          {t('library.skill_marketplace.install')}
        </Button>
      )}
    </div>
  )
}
