import { ImageIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { z } from 'zod'

import { Spinner } from '@renderer/components/kit'
import { useStoredFileUrls } from '@renderer/hooks/useStoredFileUrls'

import { ImageBlock } from '../../parts/files'
import { getMcpImages, isMcpToolResult } from '../outputMetadata'
import { ToolHeaderLine } from '../pieces/ToolHeader'
import { isActiveStatus, type ToolResponse } from '../toolResponse'

const refusalSchema = z.object({ reason: z.string() })
const filesSchema = z.array(z.object({ id: z.string(), name: z.string() }))

/** Pictures that a model had made. */
export function MessageGenerateImageTool({
  toolResponse: { status, response },
}: {
  toolResponse: ToolResponse
}) {
  const { t } = useTranslation()
  const files = filesSchema.safeParse(response).data
  const fileIds = files?.map(({ id }) => id) ?? NO_FILES
  const inline = isMcpToolResult(response) ? getMcpImages(response) : []
  const { urls, isLoading } = useStoredFileUrls(fileIds)
  const shown = inline.length > 0 ? inline : urls
  if (isActiveStatus(status)) {
    return (
      <div className="flex min-h-6 items-center text-sm">
        <Spinner text={t('chat.input.tools.generate_image.generating')} className="gap-2.5" />
      </div>
    )
  }
  const line = (text: string) => (
    <div className="flex min-h-6 items-center text-sm text-muted-foreground">
      <ToolHeaderLine icon={<ImageIcon size={15} aria-hidden />} label={text} />
    </div>
  )
  if (status === 'denied') return line(t('message.tools.refused'))
  if (status === 'cancelled' || status === 'stopped') return line(t(`message.tools.${status}`))
  if (shown.length === 0 && !isLoading) {
    const { reason } = refusalSchema.safeParse(response).data ?? {}
    return line(
      reason
        ? t('chat.input.tools.generate_image.failed_because', { reason })
        : t('chat.input.tools.generate_image.failed'),
    )
  }
  return (
    <div data-ui="chat.message-generate-image-tool" className="flex flex-col gap-1.5">
      {line(t('chat.input.tools.generate_image.title'))}
      {shown.length > 0 ? (
        <ImageBlock
          images={shown}
          // As long as all of them are there.
          names={files?.length === shown.length ? files.map(({ name }) => name) : undefined}
          isSingle={Math.max(shown.length, fileIds.length) === 1}
        />
      ) : (
        <div className="flex flex-wrap gap-2.5">
          {fileIds.map((id) => (
            <ImageBlock key={id} images={[]} isPending />
          ))}
        </div>
      )}
    </div>
  )
}

const NO_FILES: string[] = []
