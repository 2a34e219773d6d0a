import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { expect, it, onTestFinished } from 'vitest'

import { sealProgram } from './sealProgram'

const PAGE = 4096
const NAME = 'io.example.Program\0'

/** Two pages that say where their signature lies, and the one that the linker has given them. */
function makeProgram(): Buffer {
  const code = Buffer.alloc(PAGE + 100, 'code')
  code.writeUInt32LE(2, 16)
  code.writeUInt32LE(0x19, 32)
  code.writeUInt32LE(72, 36)
  code.write('__LINKEDIT\0', 40)
  code.writeBigUInt64LE(BigInt(PAGE), 32 + 40)
  code.writeUInt32LE(0x1d, 104)
  code.writeUInt32LE(16, 108)
  code.writeUInt32LE(code.length, 112)
  const signature = Buffer.alloc(20 + 88)
  signature.writeUInt32BE(20, 16)
  signature.writeUInt32BE(2, 20 + 28)
  return Buffer.concat([code, signature, Buffer.from(NAME)])
}

const sumOf = (data: Buffer) => createHash('sha256').update(data).digest('hex')

it('seals a program with all that lies in it', () => {
  const contents = mkdtempSync(path.join(os.tmpdir(), 'seal-'))
  onTestFinished(() => rmSync(contents, { recursive: true }))
  const put = (name: string, content: string | Buffer) => {
    mkdirSync(path.dirname(path.join(contents, name)), { recursive: true })
    writeFileSync(path.join(contents, name), content)
  }
  const read = (name: string) => readFileSync(path.join(contents, name))
  put('MacOS/Program', makeProgram())
  put('Info.plist', '<plist/>')
  put('Resources/a & b/text', 'hello')
  sealProgram(contents, 'Program')

  const list = read('_CodeSignature/CodeResources').toString()
  const [, sum = ''] =
    /<key>Resources\/a &amp; b\/text<\/key><dict>.*?<key>hash2<\/key><data>(.*?)</.exec(list) ?? []
  expect(Buffer.from(sum, 'base64').toString('hex')).toBe(sumOf(Buffer.from('hello')))

  const program = read('MacOS/Program')
  const end = program.readUInt32LE(112)
  expect(program.readUInt32LE(116)).toBe(program.length - end)
  const head = program.subarray(end + program.readUInt32BE(end + 16))
  const [hashes, special, pages] = [16, 24, 28].map((at) => head.readUInt32BE(at)) as [number, number, number]
  const sumAt = (place: number) => head.toString('hex', hashes + 32 * place, hashes + 32 * (place + 1))
  expect(head.toString('latin1', 88, 88 + NAME.length)).toBe(NAME)
  expect([special, pages]).toEqual([3, 2])
  expect([sumAt(-1), sumAt(-3)]).toEqual([sumOf(read('Info.plist')), sumOf(Buffer.from(list))])
  expect([sumAt(0), sumAt(1)]).toEqual([sumOf(program.subarray(0, PAGE)), sumOf(program.subarray(PAGE, end))])
})
