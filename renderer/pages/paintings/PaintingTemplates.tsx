import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { loggerService } from '@renderer/services/LoggerService'

import { loadPaintingTemplateCatalog, type PaintingTemplate } from './templates'

const logger = loggerService.withContext('PaintingTemplates')

/** What an empty painting may begin with. */
export function PaintingTemplates({ onChoose }: { onChoose: (prompt: string) => void }) {
  const { t, i18n } = useTranslation()
  const [templates, setTemplates] = useState<readonly PaintingTemplate[]>([])
  useEffect(() => {
    let isCurrent = true
    loadPaintingTemplateCatalog(i18n.language).then(
      (loaded) => isCurrent && setTemplates(loaded),
      // The page works as well without them.
      (error: unknown) => logger.error('Failed to load painting templates', error as Error),
    )
    return () => {
      isCurrent = false
    }
  }, [i18n.language])
  return (
    <div className="max-h-full w-full overflow-y-auto p-6">
      <div className="mx-auto flex max-w-[800px] flex-col gap-4">
        <div className="text-center">
          <h2 className="text-lg font-medium">{t('paintings.empty.title')}</h2>
          <p className="text-sm text-muted-foreground">{t('paintings.empty.description')}</p>
        </div>
        <div className="grid grid-cols-3 gap-3 sm:grid-cols-4">
          {templates.map(({ id, imageUrl, label, prompt }) => (
            <button
              key={id}
              type="button"
              title={prompt}
              className="flex flex-col gap-1 rounded-xl p-1 text-left text-xs text-muted-foreground transition-colors hover:bg-accent hover:text-foreground"
              onClick={() => onChoose(prompt)}
            >
              <img src={imageUrl} alt="" className="aspect-4/3 w-full rounded-lg object-cover" />
              <span className="truncate px-1">{label}</span>
            </button>
          ))}
        </div>
      </div>
    </div>
  )
}
