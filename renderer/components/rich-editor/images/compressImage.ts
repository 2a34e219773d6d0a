interface CompressOptions {
  maxWidth?: number
  maxHeight?: number
  quality?: number
  /** "png", "jpeg" and the like. */
  outputFormat?: string
}

/** The picture within these bounds; a smaller one keeps its size. */
export async function compressImage(
  file: Blob,
  { maxWidth = 1200, maxHeight = 1200, quality = 0.8, outputFormat = 'jpeg' }: CompressOptions = {},
): Promise<Blob> {
  const bitmap = await createImageBitmap(file).catch((cause: unknown) => {
    throw new Error('图片加载失败', { cause })
  })
  const size = fitWithin(bitmap, maxWidth, maxHeight)
  const canvas = document.createElement('canvas')
  Object.assign(canvas, size)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('无法获取 Canvas 上下文')
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  bitmap.close()
  const { promise, resolve } = Promise.withResolvers<Blob | null>()
  canvas.toBlob(resolve, `image/${outputFormat}`, quality)
  const blob = await promise
  if (!blob) throw new Error('图片压缩失败')
  return blob
}

function fitWithin(image: { width: number; height: number }, maxWidth: number, maxHeight: number) {
  const ratio = image.width / image.height
  let { width, height } = image
  if (width > maxWidth) [width, height] = [maxWidth, maxWidth / ratio]
  if (height > maxHeight) [width, height] = [maxHeight * ratio, maxHeight]
  return { width: Math.floor(width), height: Math.floor(height) }
}
