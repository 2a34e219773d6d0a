import { copyBy } from '@renderer/components/kit'
import { convertImageToPng, getImageBlobFromSource } from '@renderer/services/images'

/** Puts a picture, or what draws one, on the clipboard and says so; answers whether it worked. */
export const copyImage = (source: string | Blob | (() => Promise<Blob>)): Promise<boolean> =>
  copyBy(async () => {
    if (typeof source === 'function') source = await source()
    const blob = typeof source === 'string' ? await getImageBlobFromSource(source) : source
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': convertImageToPng(blob) })])
  })
