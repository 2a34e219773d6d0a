import {
  getKnowledgeItemDisplayTitle,
  type KnowledgeItem,
  type ListedKnowledgeBase,
} from '@shared/data/knowledge'
import { LOCAL_EMBEDDING_UNIQUE_MODEL_ID } from '@shared/data/localModel'
import { ArrowLeftIcon, FlaskConicalIcon, SlidersHorizontalIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Alert, Button, cn, IconButton, useKeyboardReturn } from '@renderer/components/kit'
import { useLocalModel } from '@renderer/hooks/localModels'
import { PreviewedFile } from '@renderer/shell/page/PreviewedFile'

import { RagConfigPanel } from './config/RagConfigPanel'
import { ChunkList } from './items/ChunkList'
import { ItemList } from './items/ItemList'
import { LocalEmbeddingStatus } from './items/LocalEmbeddingStatus'
import { NoteContentPanel } from './items/NoteContentPanel'
import type { ItemViewKind } from './items/useItemMenu'
import { RecallTestPanel } from './recall/RecallTestPanel'
import { AddSourceDialogs } from './sources/AddKnowledgeItemDialog'
import { AddSourceButton } from './sources/AddSourceButton'
import { useAddSources } from './sources/useAddSources'
import { type KnowledgeFilePreview, useKnowledgePage } from './useKnowledgePage'

type View = { kind: 'config' } | { kind: 'recall' } | { kind: ItemViewKind; item: KnowledgeItem }

/** Keeps its size and with that its rows, to one of which the keyboard comes back. */
const BELOW = 'invisible absolute inset-0'

/** One base: its items, and what lies behind its header. */
export function BaseDetail({ base }: { base: ListedKnowledgeBase }) {
  const { t } = useTranslation()
  const { filePreview, setFilePreview, open } = useKnowledgePage()
  const [view, setView] = useState<View>()
  const [folders, setFolders] = useState<KnowledgeItem[]>([])
  const adder = useAddSources(base.id)
  const hasFailed = base.status === 'failed'
  const { status, isStatusResolved, percent } = useLocalModel('embedding')
  const isWaitingForModel =
    base.embeddingModelId === LOCAL_EMBEDDING_UNIQUE_MODEL_ID &&
    base.itemCount === 0 &&
    isStatusResolved &&
    status !== 'ready'
  const restore = () => open({ kind: 'restoreBase', base })
  return (
    <div className="@container/detail relative flex size-full flex-col">
      {filePreview && <OpenFile file={filePreview} onClose={() => setFilePreview(undefined)} />}
      {/* It stays below the file, with its place in the list or its answers. */}
      <div className={cn('flex min-h-0 flex-1 flex-col', filePreview && BELOW)}>
        {view ? (
          <PanelHeader onBack={() => setView(undefined)}>{titleOf(view, t)}</PanelHeader>
        ) : (
          <header className="flex h-(--navbar-height) shrink-0 items-center gap-1 pr-3 pl-5">
            <h1 dir="auto" title={base.name} className="min-w-0 flex-1 truncate text-sm font-semibold">
              {base.name}
            </h1>
            {!hasFailed && (
              <>
                <Button variant="ghost" size="sm" onClick={() => setView({ kind: 'recall' })}>
                  <FlaskConicalIcon aria-hidden size={14} />
                  {t('knowledge.tabs.recall_test')}
                </Button>
                <IconButton
                  label={t('knowledge.tabs.rag_config')}
                  onClick={() => setView({ kind: 'config' })}
                >
                  <SlidersHorizontalIcon aria-hidden size={14} />
                </IconButton>
                {base.itemCount > 0 && <AddSourceButton adder={adder} />}
              </>
            )}
          </header>
        )}
        {hasFailed && !view && (
          <div className="px-5 pb-3">
            <Alert
              type="error"
              showIcon
              data-testid="rag-failed-state"
              message={t('knowledge.status.failed')}
              description={base.error}
              action={
                <Button size="sm" variant="outline" onClick={restore}>
                  {t('knowledge.restore.action')}
                </Button>
              }
            />
          </div>
        )}
        <div className="relative flex min-h-0 flex-1 flex-col">
          {view?.kind === 'config' && <RagConfigPanel base={base} />}
          {view?.kind === 'recall' && <RecallTestPanel baseId={base.id} />}
          {view?.kind === 'chunks' && <ChunkList key={view.item.id} itemId={view.item.id} />}
          {view?.kind === 'note' && <NoteContentPanel itemId={view.item.id} />}
          {!view && isWaitingForModel && <LocalEmbeddingStatus status={status} percent={percent} />}
          {!isWaitingForModel && (
            <div className={cn('flex min-h-0 flex-1 flex-col', view && BELOW)}>
              <ItemList
                baseId={base.id}
                adder={adder}
                canAdd={!hasFailed}
                folders={folders}
                onFoldersChange={setFolders}
                onOpenView={(kind, item) => setView({ kind, item })}
              />
            </div>
          )}
        </div>
      </div>
      <AddSourceDialogs adder={adder} />
    </div>
  )
}

function titleOf(view: View, t: (key: string) => string): string {
  if ('item' in view) return getKnowledgeItemDisplayTitle(view.item)
  return t(view.kind === 'config' ? 'knowledge.tabs.rag_config' : 'knowledge.tabs.recall_test')
}

function OpenFile({ file, onClose }: { file: KnowledgeFilePreview; onClose: () => void }) {
  useKeyboardReturn()
  return (
    <div className="min-h-0 flex-1">
      <PreviewedFile file={file} coversList onClose={onClose} />
    </div>
  )
}

interface PanelHeaderProps {
  onBack: () => void
  children: ReactNode
}

function PanelHeader({ onBack, children }: PanelHeaderProps) {
  const { t } = useTranslation()
  useKeyboardReturn()
  return (
    <header className="flex h-(--navbar-height) w-full shrink-0 items-center gap-2 pr-3 pl-3">
      <Button autoFocus variant="ghost" size="icon-sm" aria-label={t('common.back')} onClick={onBack}>
        <ArrowLeftIcon aria-hidden />
      </Button>
      <h2 dir="auto" className="min-w-0 flex-1 truncate text-sm font-semibold">
        {children}
      </h2>
    </header>
  )
}
