import type { CommandMenuExtraItem } from '@renderer/command'
import { copyImage } from '@renderer/components/image-preview/copyImage'
import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { blobToDataUrl, convertImageToPng, getImageBlobFromSource } from '@renderer/services/images'
import { telling } from '@renderer/services/tellFailure'

/** Also in full size. */
const PICTURE = '[data-ui~="ui.image-viewer"], [data-ui~="ui.image-viewer.preview"] *'

/** What can be done with a picture in a message; nothing where the press was beside one, or a website still has it. */
export function getPictureItems(pressed: EventTarget | undefined): CommandMenuExtraItem[] {
  const isPicture = pressed instanceof HTMLImageElement && pressed.matches(PICTURE)
  if (!isPicture || !(pressed.src.startsWith('data:') || URL.parse(pressed.src)?.origin === origin)) return []
  const { src, alt } = pressed
  return [
    {
      type: 'item',
      id: 'picture.copy',
      label: i18n.t('preview.copy.image'),
      onSelect: () => void copyImage(src),
    },
    {
      type: 'item',
      id: 'picture.save',
      label: i18n.t('common.save'),
      onSelect: () => void savePicture(src, alt),
    },
  ]
}

const savePicture = telling(async (src: string, alt: string) => {
  const png = await convertImageToPng(await getImageBlobFromSource(src))
  if (await window.api.file.saveImage(getImageSaveName(src, alt), await blobToDataUrl(png)))
    toast.success(i18n.t('chat.topics.export.image_saved'))
}, 'common.save_failed')

/** Without an ending. */
function getImageSaveName(src: string, alt: string): string {
  const { protocol, pathname = '' } = URL.parse(src) ?? {}
  const last = protocol === 'data:' ? '' : decodeURIComponent(pathname.split('/').at(-1)!)
  const name = (alt.trim() || last).replace(/\.(?:avif|bmp|gif|heic|jpe?g|png|svg|webp)$/i, '')
  return name || 'image'
}
