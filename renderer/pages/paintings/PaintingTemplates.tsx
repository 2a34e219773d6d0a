import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { loggerService } from '@renderer/services/LoggerService'

import { loadPaintingTemplateCatalog, type PaintingTemplate } from './templates'

const logger = loggerService.withContext('PaintingTemplates')

/** Until the program ends: whoever comes back finds every template where it was. */
let known: { language: string; templates: readonly PaintingTemplate[] } | undefined

/** What an empty painting may begin with. */
export function PaintingTemplates({ onChoose }: { onChoose: (prompt: string) => void }) {
  const { t, i18n } = useTranslation()
  const { language } = i18n
  const [, setLoaded] = useState<typeof known>()
  useEffect(() => {
    if (known?.language === language) return undefined
    let isCurrent = true
    const show = (templates: readonly PaintingTemplate[]) =>
      isCurrent && setLoaded((known = { language, templates }))
    loadPaintingTemplateCatalog(language).then(show, (error: unknown) => {
      logger.error('Failed to load painting templates', error as Error)
      show([]) // The page works as well without them.
    })
    return () => {
      isCurrent = false
    }
  }, [language])
  // The words stand above the pictures: alone they would be in the middle, and jump.
  if (!known) return null
  return (
    <div className="max-h-full w-full overflow-y-auto p-6">
      <div className="mx-auto flex max-w-[800px] flex-col gap-4">
        <div className="text-center">
          <h2 className="text-lg font-medium">{t('paintings.empty.title')}</h2>
          <p className="text-sm text-muted-foreground">{t('paintings.empty.description')}</p>
        </div>
        <div className="grid grid-cols-3 gap-3 sm:grid-cols-4">
          {known.templates.map(({ id, imageUrl, label, prompt }) => (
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
