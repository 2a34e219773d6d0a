import { toLoadableAddress } from '@renderer/services/fileAddress'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('download')

const EXTENSIONS: Record<string, string> = {
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/gif': '.gif',
  'image/svg+xml': '.svg',
  'application/pdf': '.pdf',
  'text/plain': '.txt',
  'application/msword': '.doc',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': '.docx',
}

export const getExtensionFromMimeType = (type?: string | null): string =>
  (type && Object.hasOwn(EXTENSIONS, type) && EXTENSIONS[type]) || '.bin'

/** Addresses that hold what they name, or lie on this computer. */
const AT_HAND = /^(?:file:\/\/|blob:|data:image\/(?:png|jpeg|svg\+xml))/

/** Saves what an address points to, where the user wants it. Answers whether it was saved. */
export async function download(url: string, fileName?: string): Promise<boolean> {
  try {
    const isAtHand = AT_HAND.test(url)
    const response = await fetch(toLoadableAddress(url))
    if (!response.ok) throw new Error(`${response.status} ${response.statusText}`.trim())
    const name = fileName || (isAtHand ? nameOf(url) : `${Date.now()}_${nameOfAnswer(url, response)}`)
    const content = new Uint8Array(await response.arrayBuffer())
    return (await window.api.file.save(name, content)) !== undefined
  } catch (error) {
    logger.error('Download failed:', error as Error)
    throw error
  }
}

function nameOf(url: string): string {
  if (url.startsWith('file://')) return decodeURIComponent(new URL(url).pathname.split('/').at(-1) ?? '')
  if (url.startsWith('blob:')) return `${Date.now()}_diagram.svg`
  const type = url.slice('data:'.length).split(/[;,]/, 1)[0]
  return `${Date.now()}_download${getExtensionFromMimeType(type)}`
}

function nameOfAnswer(url: string, { headers }: Response): string {
  const given = /filename="?([^";]+)"?/i.exec(headers.get('Content-Disposition') ?? '')?.[1]
  const last = url.slice(url.lastIndexOf('/') + 1)
  const name = last.includes('.') ? last : (given ?? 'download')
  return name.includes('.') ? name : name + getExtensionFromMimeType(headers.get('Content-Type'))
}
