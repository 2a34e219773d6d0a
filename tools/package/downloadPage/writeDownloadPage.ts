import { cpSync, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'

interface Card {
  mark: string
  badge: string
  title: string
  text: string
  arch: string
  format: string
  button: string
  /** Of the package; a card without one stands for what is to come. */
  file?: string
}

const desktop = (version: string): Card[] => [
  {
    mark: 'macOS',
    badge: '推荐',
    title: 'Mac Apple Silicon',
    text: '适用于配备 Apple 芯片的 Mac。',
    arch: 'arm64',
    format: 'DMG',
    button: '下载 Mac arm64',
    file: `Vorelith-${version}-arm64.dmg`,
  },
  {
    mark: 'macOS',
    badge: 'Intel',
    title: 'Mac Intel',
    text: '适用于配备 Intel 处理器的 Mac。',
    arch: 'x64',
    format: 'DMG',
    button: '下载 Mac x64',
    file: `Vorelith-${version}-x64.dmg`,
  },
  {
    mark: 'Windows',
    badge: 'x64',
    title: 'Windows',
    text: '适用于 Windows 10 和 Windows 11。',
    arch: 'x64',
    format: 'EXE',
    button: '下载 Windows x64',
    file: `Vorelith-${version}-x64-setup.exe`,
  },
  {
    mark: 'Linux',
    badge: 'x64',
    title: 'Linux',
    text: '解压后运行其中的 vorelith，无需管理员权限。',
    arch: 'x64',
    format: 'TAR.ZST',
    button: '下载 Linux x64',
    file: `Vorelith-${version}-linux-x64.tar.zst`,
  },
]

const mobile: Card[] = ['Android（安卓）', 'iOS（iPhone）'].map((title) => ({
  mark: title.split('（')[0]!,
  badge: '敬请期待',
  title,
  text: '正在开发中。',
  arch: 'arm64',
  format: '开发中',
  button: '暂未上线',
}))

/** The page from which people download what lies beside it; `events` is the host that counts downloads, if any does. */
export function writeDownloadPage(
  folder: string,
  { version, events, hasUpdates }: { version: string; events?: string; hasUpdates: boolean },
): void {
  const read = (name: string) => readFileSync(path.join(import.meta.dirname, name), 'utf8')
  const made = desktop(version).filter(({ file }) => existsSync(path.join(folder, file!)))
  const parts: Record<string, string> = {
    events: events ? new URL('/api/v1/client/events', withScheme(events)).href : '',
    badges: made.map(({ title }) => `<span class="badge">${title}</span>`).join(''),
    updates: hasUpdates ? '已开启自动更新通道。' : '',
    desktop: made.map((card) => draw(card, folder)).join(''),
    mobile: mobile.map((card) => draw(card, folder)).join(''),
    script: events ? `<script>\n${read('countDownloads.js')}</script>` : '',
  }
  const page = read('index.html').replaceAll(/\{\{(\w+)\}\}/g, (_, name: string) => parts[name]!)
  writeFileSync(path.join(folder, 'index.html'), page)
  cpSync(
    path.join(import.meta.dirname, '../../../resources/icon.png'),
    path.join(folder, 'vorelith-logo.png'),
  )
}

/** A host is enough. */
const withScheme = (address: string) => (address.includes('://') ? address : `https://${address}`)

function draw({ mark, badge, title, text, arch, format, button, file }: Card, folder: string): string {
  const rows = [`<dt>架构</dt><dd>${arch}</dd>`, `<dt>格式</dt><dd>${format}</dd>`]
  let link = ''
  if (file) {
    const { size, mtime } = statSync(path.join(folder, file))
    rows.push(`<dt>大小</dt><dd>约 ${Math.round(size / 1e6)} MB</dd>`)
    // Caches take the files of another build for others.
    link = ` href="./${file}?v=${mtime.toISOString().slice(0, 10).replaceAll('-', '')}"`
  }
  return `<article class="card"><div class="top"><span>${mark}</span><span class="badge">${badge}</span></div>
    <h3>${title}</h3><p>${text}</p><dl>${rows.join('')}</dl><a class="button"${link}>${button}</a></article>`
}
