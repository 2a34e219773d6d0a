import { getI18n } from 'react-i18next'

import { tellFailure } from './tellFailure'
import { say } from './say'
import { toast } from './toast/toast'

interface CopyOptions {
  /** What is said when it is there; null for whoever shows that in another way. */
  successMessage?: string | null
}

/** Puts a text on the clipboard and says how that went; answers whether it did. */
export const copyText = (text: string, options?: CopyOptions): Promise<boolean> =>
  copyBy(() => navigator.clipboard.writeText(text), options)

/** The same for what comes in other forms, or must be made first. */
export async function copyBy(
  write: () => Promise<unknown>,
  { successMessage }: CopyOptions = {},
): Promise<boolean> {
  try {
    await write()
  } catch (error) {
    // Browsers refuse without saying more than that.
    const reason = error instanceof DOMException ? undefined : error
    await tellFailure(reason, 'message.copy.failed', `Failed to copy: ${String(error)}`)
    return false
  }
  if (successMessage === null) say(getI18n().t('message.copy.success'))
  else toast.success(successMessage ?? getI18n().t('message.copy.success'))
  return true
}
