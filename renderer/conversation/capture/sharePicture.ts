import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { tellFailure } from '@renderer/services/tellFailure'

export type CaptureAction = 'copy' | 'export'

/** Copies a picture, or saves it. The user is told how it goes. */
export async function sharePicture(
  name: string,
  take: () => Promise<HTMLCanvasElement>,
  action: CaptureAction,
): Promise<void> {
  const notice = toast.loading({
    title: i18n.t('chat.topics.export.capturing'),
    promise: new Promise(() => {}),
  })
  try {
    const canvas = await take().finally(() => toast.closeToast(notice))
    if (action === 'copy') {
      const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': blob! })])
      toast.success(i18n.t('message.copy.success'))
    } else if (await window.api.file.saveImage(name, canvas.toDataURL('image/png'))) {
      toast.success(i18n.t('chat.topics.export.image_saved'))
    }
  } catch (error) {
    tellFailure(error, 'chat.topics.export.failed')
  }
}
