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

/** Saves what an address points to among the user's downloads. */
export async function download(url: string, fileName?: string): Promise<void> {
  if (AT_HAND.test(url)) {
    save(url, fileName || nameOf(url))
    return
  }
  try {
    const response = await fetch(url)
    if (!response.ok) throw new Error(`${response.status} ${response.statusText}`.trim())
    const name = fileName || `${Date.now()}_${nameOfAnswer(url, response)}`
    const content = URL.createObjectURL(await response.blob())
    save(content, name)
    setTimeout(() => URL.revokeObjectURL(content))
  } catch (error) {
    logger.error('Download failed:', error as Error)
    throw error
  }
}

function save(url: string, name: string): void {
  const link = document.createElement('a')
  Object.assign(link, { href: url, download: name })
  document.body.append(link)
  link.click()
  link.remove()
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
