import { getI18n } from 'react-i18next'

import { tellFailure } from './tellFailure'
import { say } from './say'
import { toast } from './toast/toast'

interface CopyOptions {
  /** Text of the toast after copying. null shows none, for callers with a feedback of their own. */
  successMessage?: string | null
}

/** Copies a text to the clipboard and shows a toast with the result. Resolves to whether it worked. */
export const copyText = (text: string, options?: CopyOptions): Promise<boolean> =>
  copyBy(() => navigator.clipboard.writeText(text), options)

/** Like `copyText`, for other formats than plain text and for content that has to be produced first. */
export async function copyBy(
  write: () => Promise<unknown>,
  { successMessage }: CopyOptions = {},
): Promise<boolean> {
  try {
    await write()
  } catch (error) {
    // When the browser refuses, its DOMException contains no reason worth showing.
    const reason = error instanceof DOMException ? undefined : error
    await tellFailure(reason, 'message.copy.failed', `Failed to copy: ${String(error)}`)
    return false
  }
  if (successMessage === null) say(getI18n().t('message.copy.success'))
  else toast.success(successMessage ?? getI18n().t('message.copy.success'))
  return true
}
