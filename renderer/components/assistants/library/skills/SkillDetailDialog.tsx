import type { Skill } from '@shared/data/skill'
import { ToolCaseIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Badge, Dialog, DialogContent, DialogTitle, Scrollbar } from '../../../kit'
import { SkillGlyph } from './SkillGlyph'

interface SkillDetailDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  skill: Skill | undefined
}

/** What a skill is, and where it comes from. */
export function SkillDetailDialog({ skill, ...dialog }: SkillDetailDialogProps) {
  const { t } = useTranslation()
  if (!skill) return null
  const { name, description, author, version, source, sourceUrl, sourceTags, folderName } = skill
  const facts = [
    [t('library.skill_detail.author'), author],
    [t('library.skill_detail.version'), version],
    [t('library.skill_detail.source'), t(`library.skill_source.${source}`)],
    [t('library.skill_detail.folder'), folderName],
  ] as const
  return (
    <Dialog {...dialog}>
      <DialogContent aria-describedby={undefined} className="flex max-h-[80%] flex-col gap-5">
        <div className="flex items-center gap-3 pr-6">
          <SkillGlyph icon={ToolCaseIcon} />
          <DialogTitle className="min-w-0 truncate">{name}</DialogTitle>
        </div>
        {description && (
          <Scrollbar className="min-h-0">
            <p className="text-sm leading-relaxed whitespace-pre-wrap text-muted-foreground select-text">
              {description}
            </p>
          </Scrollbar>
        )}
        {sourceTags.length > 0 && (
          <div className="flex flex-wrap gap-1.5">
            {sourceTags.map((tag) => (
              <Badge key={tag} variant="secondary">
                {tag}
              </Badge>
            ))}
          </div>
        )}
        <dl className="divide-y rounded-xl border bg-card text-sm">
          {facts.map(
            ([label, value]) =>
              value && (
                <div key={label} className="flex gap-4 px-4 py-2.5">
                  <dt className="w-24 shrink-0 text-muted-foreground">{label}</dt>
                  <dd className="min-w-0 flex-1 truncate select-text" title={value}>
                    {value}
                  </dd>
                </div>
              ),
          )}
        </dl>
        {sourceUrl?.startsWith('https:') && (
          <a
            href={sourceUrl}
            target="_blank"
            rel="noreferrer"
            className="w-fit text-sm text-link underline-offset-2 hover:underline"
          >
            {t('library.skill_detail.open_source')}
          </a>
        )}
        <p className="text-xs text-muted-foreground">{t('library.skill_detail.help')}</p>
      </DialogContent>
    </Dialog>
  )
}
