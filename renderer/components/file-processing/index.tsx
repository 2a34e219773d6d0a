import type { FileProcessorId } from '@shared/data/preference'
import { MonitorIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { ProviderAvatarPrimitive } from '@renderer/components/kit'

/** The texts of a processor, below "settings.tool.file_processing.processors". */
export const getFileProcessorKey = (id: FileProcessorId, text: 'name' | 'description'): string =>
  `settings.tool.file_processing.processors.${id.replaceAll('-', '_')}.${text}`

/** Names of logos, where a processor has not the name of its maker. */
const LOGOS: Partial<Record<FileProcessorId, string>> = {
  'local-paddleocr': 'paddleocr',
  'open-mineru': 'mineru',
  tesseract: 'tesseract-js',
}

/** What turns documents and pictures into text, by logo and name. */
export function FileProcessorLabel({ id }: { id: FileProcessorId }) {
  const { t } = useTranslation()
  const name = t(getFileProcessorKey(id, 'name'))
  return (
    <span className="flex items-center gap-2">
      <span aria-hidden data-ui="knowledge.file-processor-icon" className="flex">
        {id === 'system' ? (
          <MonitorIcon size={16} />
        ) : (
          <ProviderAvatarPrimitive
            providerId={id}
            providerName={name}
            logo={`icon:${LOGOS[id] ?? id}`}
            size={16}
          />
        )}
      </span>
      {name}
    </span>
  )
}
