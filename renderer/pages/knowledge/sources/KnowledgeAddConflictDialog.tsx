import type { KnowledgeAddConflict, KnowledgeAddConflictStrategy } from '@shared/data/knowledge'
import { useTranslation } from 'react-i18next'

import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@renderer/components/kit'

import { ItemIcon } from '../items/ItemIcon'

interface KnowledgeAddConflictDialogProps {
  conflicts: readonly KnowledgeAddConflict[]
  /** The answer that is being carried out. */
  pendingResolution: KnowledgeAddConflictStrategy | undefined
  onResolve: (strategy: 'rename' | 'replace') => void
  onCancel: () => void
}

/** The base holds some of the sources already: keep both, or the new ones alone. */
export function KnowledgeAddConflictDialog({
  conflicts,
  pendingResolution,
  onResolve,
  onCancel,
}: KnowledgeAddConflictDialogProps) {
  const { t } = useTranslation()
  const isPending = pendingResolution !== undefined
  return (
    <Dialog open onOpenChange={(open) => open || isPending || onCancel()}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{t('knowledge.data_source.add_dialog.conflict_dialog.title')}</DialogTitle>
          <DialogDescription>
            {t('knowledge.data_source.add_dialog.conflict_dialog.description', { count: conflicts.length })}
          </DialogDescription>
        </DialogHeader>
        <ul className="max-h-60 overflow-y-auto text-sm">
          {conflicts.map(({ type, title }, index) => (
            <li key={index} className="flex h-8 items-center gap-2">
              <ItemIcon type={type} title={title} />
              <span dir="auto" title={title} className="truncate">
                {title}
              </span>
            </li>
          ))}
        </ul>
        <DialogFooter>
          <Button
            disabled={isPending}
            loading={pendingResolution === 'rename'}
            onClick={() => onResolve('rename')}
          >
            {t('knowledge.data_source.add_dialog.conflict_dialog.keep_all')}
          </Button>
          <Button
            variant="destructive"
            disabled={isPending}
            loading={pendingResolution === 'replace'}
            onClick={() => onResolve('replace')}
          >
            {t('knowledge.data_source.add_dialog.conflict_dialog.replace')}
          </Button>
          <Button variant="outline" disabled={isPending} onClick={onCancel}>
            {t('common.cancel')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
