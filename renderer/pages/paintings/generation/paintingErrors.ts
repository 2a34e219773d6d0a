import { popup, toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { formatErrorMessage } from '@renderer/services/errors'
import { openRoute } from '@renderer/services/openRoute'

const MESSAGE_KEYS = {
  PROMPT_REQUIRED: 'paintings.prompt_required',
  EDIT_IMAGE_REQUIRED: 'paintings.edit.image_required',
  INPUT_IMAGE_LIMIT_EXCEEDED: 'paintings.input_image_limit_exceeded',
  GENERATE_FAILED: 'paintings.generate_failed',
  MODEL_MISSING: 'paintings.select_model',
  MODEL_UNAVAILABLE: 'paintings.req_error_model',
} as const
type PaintingErrorCode = keyof typeof MESSAGE_KEYS | 'PROVIDER_DISABLED'

/** What the person can mend before a picture is asked for. */
export class PaintingGenerateError extends Error {
  override name = 'PaintingGenerateError'
  constructor(
    readonly code: PaintingErrorCode,
    readonly providerId?: string,
  ) {
    super(code)
  }
}

export async function presentPaintingGenerateError(error: unknown): Promise<void> {
  if (!(error instanceof PaintingGenerateError)) {
    await popup.error({
      title: i18n.t('paintings.generate_failed'),
      content: formatErrorMessage(error),
      centered: true,
    })
    return
  }
  if (error.code !== 'PROVIDER_DISABLED') {
    toast.error(i18n.t(MESSAGE_KEYS[error.code]))
    return
  }
  const goes = await popup.warning({
    content: i18n.t('error.provider_disabled'),
    okText: i18n.t('common.go_to_settings'),
    centered: true,
    closable: true,
  })
  if (goes) openRoute('/settings/provider', error.providerId ? { id: error.providerId } : {})
}
