import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { EmptyState } from '@renderer/components/kit'
import { PageFrame } from '@renderer/shell/page/PageFrame'

import { BaseDetail } from './BaseDetail'
import { KnowledgeDialogs } from './dialogs/KnowledgeDialogs'
import { BaseNavigator } from './navigator/BaseNavigator'
import { KnowledgePageProvider, useKnowledgePage } from './useKnowledgePage'

/** What people have collected for models to search, a base at a time. */
export const KnowledgePage = () => (
  <KnowledgePageProvider>
    <KnowledgePageContent />
    <KnowledgeDialogs />
  </KnowledgePageProvider>
)

function KnowledgePageContent() {
  const { t } = useTranslation()
  const { bases, isLoading, error, refresh, selectedBase, filePreview, open } = useKnowledgePage()
  if (error && bases.length === 0) {
    return (
      <PageFrame className="flex flex-col">
        <ReadFailure error={error} onRetry={refresh} />
      </PageFrame>
    )
  }
  if (!isLoading && bases.length === 0) {
    return (
      <PageFrame className="flex flex-col">
        <EmptyState
          illustration="book"
          title={t('knowledge.empty')}
          description={t('knowledge.empty_description')}
          actionLabel={t('knowledge.empty_action')}
          onAction={() => open({ kind: 'createBase' })}
        />
      </PageFrame>
    )
  }
  return (
    // The list stays while a file takes its place, with its width and what is folded.
    <PageFrame list={<BaseNavigator isHidden={filePreview !== undefined} />} className="flex flex-col">
      {selectedBase && <BaseDetail key={selectedBase.id} base={selectedBase} />}
    </PageFrame>
  )
}
