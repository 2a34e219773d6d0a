import { isSupportedToolUse, type UniqueModelId } from '@shared/data/model'
import { DatabaseIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { useQuery } from '@renderer/hooks/dataApi'
import { useModelById } from '@renderer/hooks/models'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { Alert, Button } from '../../../kit'
import { CatalogToggleList } from './CatalogToggleList'

interface KnowledgeBaseFieldProps {
  /** The one that is to search them: some can't. Agents have none without. */
  modelId?: string | null
  value: readonly string[]
  onChange: (ids: string[]) => void
}

/** The knowledge bases that an assistant or agent searches. */
export function KnowledgeBaseField({ modelId = null, value, onChange }: KnowledgeBaseFieldProps) {
  const { t } = useTranslation()
  const { data, isLoading } = useQuery('/knowledge-bases', {
    query: { sortBy: 'name', sortOrder: 'asc', limit: 1000 },
  })
  const { model } = useModelById(modelId as UniqueModelId | null)
  const bases = data?.items ?? []
  if (!bases.length && !isLoading) return <NoBases />
  return (
    <>
      <CatalogToggleList
        label={t('library.config.tabs.knowledge')}
        items={bases.map(({ id, name }) => ({
          id,
          name,
          icon: <DatabaseIcon aria-hidden size={16} className="text-icon" />,
        }))}
        isLoading={isLoading}
        enabledIds={value}
        onChange={onChange}
        emptyLabel={t('library.config.knowledge.empty')}
      />
      {value.length > 0 && model && !isSupportedToolUse(model) && (
        <div className="p-3 pt-1">
          <Alert type="warning" message={t('chat.input.knowledge_base_unavailable')} />
        </div>
      )}
    </>
  )
}

function NoBases() {
  const { t } = useTranslation()
  /** In a window of its own: what is being written here stays. */
  const openPage = () => {
    const tab = { id: crypto.randomUUID(), type: 'route', url: '/app/knowledge' } as const
    ipcApi.request('tab.detach', { ...tab, title: t('title.knowledge') }).catch(tellFailure)
  }
  return (
    <div className="flex flex-col items-start gap-1 px-4 py-3 text-sm">
      <p>{t('library.config.knowledge.empty')}</p>
      <p className="text-muted-foreground">{t('knowledge.empty_description')}</p>
      <Button type="button" variant="outline" size="sm" className="mt-2" onClick={openPage}>
        {t('knowledge.empty_action')}
      </Button>
    </div>
  )
}
