import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/**
 * Signs Vorelith.app without a certificate, as `codesign --sign -` does. The linker has signed the starter alone, and of a
 * program whose other files nobody has signed macOS says that it is damaged.
 */
export function sealProgram(contents: string, starter: string): void {
  const resources = listResources(contents)
  mkdirSync(path.join(contents, '_CodeSignature'))
  writeFileSync(path.join(contents, '_CodeSignature/CodeResources'), resources)
  const info = readFileSync(path.join(contents, 'Info.plist'))
  const file = path.join(contents, 'MacOS', starter)
  writeFileSync(file, sign(readFileSync(file), info, Buffer.from(resources)))
}

const digest = (kind: 'sha1' | 'sha256', data: Buffer) => createHash(kind).update(data).digest()

// ---- the list of the files ------------------------------------------------------------------------------------

export function listResources(contents: string): string {
  const names = readdirSync(path.join(contents, 'Resources'), { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) => path.relative(contents, path.join(entry.parentPath, entry.name)))
    .sort((a, b) => (a < b ? -1 : 1))
  const files: string[] = []
  const files2: string[] = []
  for (const name of names) {
    const content = readFileSync(path.join(contents, name))
    const key = `<key>${name.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</key>`
    const old = digest('sha1', content).toString('base64')
    const hash = `<key>hash</key><data>${old}</data>`
    const hash2 = `<key>hash2</key><data>${digest('sha256', content).toString('base64')}</data>`
    files.push(`${key}<data>${old}</data>`)
    files2.push(`${key}<dict>${hash}${hash2}</dict>`)
  }
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
<key>files</key><dict>
${files.join('\n')}
</dict>
<key>files2</key><dict>
${files2.join('\n')}
</dict>
${RULES}
</dict></plist>
`
}

const weight = (value: number, more = '') => `<dict>${more}<key>weight</key><real>${value}</real></dict>`
const [omit, nested, optional] = ['omit', 'nested', 'optional'].map((name) => `<key>${name}</key><true/>`)
const LANGUAGES = `<key>^Resources/.*\\.lproj/</key>${weight(1000, optional)}
<key>^Resources/.*\\.lproj/locversion.plist$</key>${weight(1100, omit)}
<key>^Resources/Base\\.lproj/</key>${weight(1010)}`
/** Apple's own; with others macOS trusts nothing. */
const RULES = `<key>rules</key><dict>
<key>^Resources/</key><true/>
${LANGUAGES}
<key>^version.plist$</key><true/>
</dict>
<key>rules2</key><dict>
<key>.*\\.dSYM($|/)</key>${weight(11)}
<key>^(.*/)?\\.DS_Store$</key>${weight(2000, omit)}
<key>^(Frameworks|SharedFrameworks|PlugIns|Plug-ins|XPCServices|Helpers|MacOS|Library/(Automator|Spotlight|LoginItems))/</key>${weight(10, nested)}
<key>^.*</key><true/>
<key>^Info\\.plist$</key>${weight(20, omit)}
<key>^PkgInfo$</key>${weight(20, omit)}
<key>^Resources/</key>${weight(20)}
${LANGUAGES}
<key>^[^/]+$</key>${weight(10, nested)}
<key>^embedded\\.provisionprofile$</key>${weight(20)}
<key>^version\\.plist$</key>${weight(20)}
</dict>`

// ---- the signature of the starter -----------------------------------------------------------------------------

const PAGE = 4096
const HASH = 32
const HEAD = 88
const AD_HOC = 2
const NO_DEMANDS = Buffer.from('fade0c010000000c00000000', 'hex')
const NO_CERTIFICATE = Buffer.from('fade0b0100000008', 'hex')

/** Puts a new signature in the place of the linker's, whose head says what stays the same. */
function sign(program: Buffer, info: Buffer, resources: Buffer): Buffer {
  const { signature, linkEdit } = findCommands(program)
  const end = program.readUInt32LE(signature + 8)
  const old = program.subarray(end + program.readUInt32BE(end + 16))
  const name = old.subarray(HEAD, old.indexOf(0, HEAD) + 1)
  const special = [resources, NO_DEMANDS, info].map((part) => digest('sha256', part))
  const pages = Math.ceil(end / PAGE)
  const head = Buffer.from(old.subarray(0, HEAD))
  const hashes = HEAD + name.length + special.length * HASH
  const length = hashes + pages * HASH
  for (const [at, value] of [
    [4, length],
    [12, AD_HOC],
    [16, hashes],
    [24, special.length],
  ] as const)
    head.writeUInt32BE(value, at)

  const parts = [
    [0, length],
    [2, NO_DEMANDS.length],
    [0x10000, NO_CERTIFICATE.length],
  ] as const
  const index = Buffer.alloc(12 + 8 * parts.length)
  let at = index.length
  parts.forEach(([kind, size], number) => {
    index.writeUInt32BE(kind, 12 + 8 * number)
    index.writeUInt32BE(at, 16 + 8 * number)
    at += size
  })
  index.writeUInt32BE(0xfade0cc0, 0)
  index.writeUInt32BE(at, 4)
  index.writeUInt32BE(parts.length, 8)

  const code = Buffer.from(program.subarray(0, end))
  code.writeUInt32LE(at, signature + 12)
  const size = end + at - Number(code.readBigUInt64LE(linkEdit + 40))
  code.writeBigUInt64LE(BigInt(Math.ceil(size / 0x4000) * 0x4000), linkEdit + 32)
  code.writeBigUInt64LE(BigInt(size), linkEdit + 48)
  const hashed = Array.from({ length: pages }, (_, page) =>
    digest('sha256', code.subarray(page * PAGE, (page + 1) * PAGE)),
  )
  return Buffer.concat([code, index, head, name, ...special, ...hashed, NO_DEMANDS, NO_CERTIFICATE])
}

/** Where the program says where its signature lies, and how large its last part is. */
function findCommands(program: Buffer): { signature: number; linkEdit: number } {
  const found = { signature: 0, linkEdit: 0 }
  for (let at = 32, left = program.readUInt32LE(16); left > 0; left--) {
    const kind = program.readUInt32LE(at)
    if (kind === 0x1d) found.signature = at
    if (kind === 0x19 && program.toString('latin1', at + 8, at + 18) === '__LINKEDIT') found.linkEdit = at
    at += program.readUInt32LE(at + 4)
  }
  return found
}
