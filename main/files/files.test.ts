import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'

import { app } from '@runtime'
import iconv from 'iconv-lite'
import { afterAll, beforeEach, describe, expect, it, vi } from 'vitest'

import { isPathInside } from '../core/fs'
import { collectAssistantFileAttachments } from './assistantAttachments'
import { checkName, getName } from './fileNames'
import { isSameFile, read, readChunk } from './fileOperations'
import { openReadableFileSnapshot } from './fileSnapshot'
import { getFileType } from './fileType'
import { getPathStatus, isRealPathInside, resolveAndValidatePath } from './pathGuards'
import {
  decodeTextBufferIfText,
  decodeTextWithAutoEncoding,
  hasSuspiciousDecodedCharacters,
  isTextByContent,
  readTextFileWithAutoEncoding,
} from './textDecoding'

const system = vi.hoisted(() => ({ isLinux: true }))
vi.mock('../core/platform', async (load) => ({
  ...(await load<object>()),
  get isLinux() {
    return system.isLinux
  },
}))

const root = mkdtempSync(path.join(os.tmpdir(), 'files-test-'))
afterAll(() => rmSync(root, { recursive: true, force: true }))

let folder: string
beforeEach(() => {
  folder = mkdtempSync(path.join(root, 'case-'))
})
const put = (name: string, data: string | Uint8Array = '') => {
  const file = path.join(folder, name)
  writeFileSync(file, data)
  return file
}

describe('texts', () => {
  it.each([
    ['UTF-8', 'Grüße, 世界 😀'],
    ['UTF-8', `Café. ${'And then the owner of the house came to see what the matter was. '.repeat(500)}`],
    ['GB18030', '中文文本编码检测需要足够的样本。今天天气很好,我们去公园散步。'],
    ['Big5', '這是一段繁體中文的文字,用來測試編碼的偵測。今天天氣很好。'],
    ['Shift_JIS', 'これは日本語のテキストです。文字コードの判定を試しています。'],
    ['EUC-KR', '이것은 한국어 텍스트입니다. 인코딩 감지를 시험하고 있습니다.'],
    ['windows-1250', 'Zażółć gęślą jaźń. Proszę o przesłanie faktury za usługi świadczone w styczniu.'],
    ['windows-1253', 'Καλημέρα σας, παρακαλώ στείλτε μας το τιμολόγιο για τις υπηρεσίες του Ιανουαρίου.'],
    ['windows-1254', 'Günaydın, lütfen ocak ayında verilen hizmetlerin faturasını gönderin. Teşekkürler.'],
    ['windows-1251', 'Это русский текст, записанный в старой кодировке. Сегодня хорошая погода.'],
    ['windows-1252', 'Ein Text mit Umlauten: für mögliche Übungen, größer als je zuvor – und schön.'],
  ])('in %s are read, also where a long part is plain ASCII', async (encoding, text) => {
    for (const whole of [text, 'plain ascii\n'.repeat(20_000) + text]) {
      const bytes = iconv.encode(whole, encoding)
      expect(await decodeTextBufferIfText(bytes)).toBe(whole)
      expect(await decodeTextWithAutoEncoding(bytes)).toBe(whole)
      expect(await readTextFileWithAutoEncoding(put('text', bytes))).toBe(whole)
    }
  })

  it.each([
    ['zh-CN', 'GB18030', '姓名,部门\n张三,销售\n李四,财务\n'],
    ['zh-CN', 'GB18030', '会议纪要\n一、预算\n二、人员'],
    ['zh-TW', 'Big5', '日期,備註\n2026-01-03,午餐\n'],
    ['ja', 'Shift_JIS', '氏名,部署\n田中,営業\n鈴木,経理\n'],
    ['zh-CN', 'windows-1251', 'Сегодня хорошая погода, и мы идём гулять.'],
    ['de-DE', 'windows-1252', 'Name;Ort\nHeinz Becker;Bonn\nBernd Groß'],
    ['de-DE', 'windows-1252', 'Geht´s noch? Größe: 5 µm ±1'],
    ['fr-FR', 'windows-1252', 'Café crème\n'.repeat(12)],
    ['en-US', 'windows-1252', 'Name,Place\nJohn Doe,London\nRené Smith,Café'],
    ['en-US', 'windows-1251', 'Имя;Город\nИван Петров;Москва\n'],
    ['ru-RU', 'windows-1251', 'Nr;Amount\n1;12.50\nСыр\n'],
    ['en-US', 'windows-1251', 'Время;Значение, кПа\n08:00;76,92\n'],
    ['ru-RU', 'windows-1252', 'Jörg Müller'],
    ['en-US', 'windows-1250', 'A fűtés nem működik, kérem, küldjön valakit hétfőn. Köszönettel: Tóth Győző'],
    ['en-US', 'windows-1254', 'Sayın Ayşe Hanım, kira sözleşmesini gönderiyorum. Teşekkürler, Mehmet Yıldız'],
    ['tr-TR', 'windows-1254', 'Kira her ayın beşinde ödenir, değil mi?'],
    ['ro-RO', 'windows-1250', 'Nume;Oraş\nIon Popescu;Braşov\n'],
    ['el-GR', 'windows-1253', 'Όνομα;Πόλη\nΆννα;Αθήνα\n'],
    ['vi-VN', 'windows-1258', 'Táo\nCam\n'],
  ])(
    'that are short are read as people with a system in %s write them: %s',
    async (locale, encoding, text) => {
      vi.spyOn(app, 'getLocale').mockReturnValue(locale)
      expect(await decodeTextWithAutoEncoding(iconv.encode(text, encoding))).toBe(text)
    },
  )

  it.each([
    ['utf8', 'Größe und Übung; '],
    ['GB18030', '会议纪要：预算与人员。租金每月五日前支付。'],
    ['Shift_JIS', '家賃は毎月五日までに支払う。'],
  ])('in %s with a damaged letter lose no others', async (encoding, text) => {
    const whole = text.repeat(20)
    const bytes = Buffer.concat([iconv.encode(whole, encoding), Buffer.from([0xff, 0x0a])])
    expect(await decodeTextWithAutoEncoding(bytes)).toBe(`${whole}\uFFFD\n`)
  })

  it.each(['utf-16le', 'utf-16be'])('in %s are read by their mark', async (encoding) => {
    const bytes = iconv.encode('Notepad, Zürich', encoding, { addBOM: true })
    expect(await decodeTextBufferIfText(bytes)).toBe('Notepad, Zürich')
    expect(await readTextFileWithAutoEncoding(put('text', bytes))).toBe('Notepad, Zürich')
  })

  it('are told from other bytes', async () => {
    const noise = Buffer.from(Array.from({ length: 5000 }, (_, index) => ((index * 7919) % 255) + 1))
    expect(await decodeTextBufferIfText(noise)).toBeNull()
    expect(await decodeTextBufferIfText(Buffer.from('text\0text'))).toBeNull()
    expect(
      [99, 98].map((count) => hasSuspiciousDecodedCharacters('\x01'.repeat(100 - count) + 'x'.repeat(count))),
    ).toEqual([false, true])
    // The second byte of a character is the first that no longer counts.
    expect(await isTextByContent(put('cut', `${'x'.repeat(8191)}世 and more`))).toBe(true)
    expect(await isTextByContent(put('noise', noise))).toBe(false)
    expect(await isTextByContent(path.join(folder, 'missing'))).toBe(false)
  })

  it('decide about a file whose extension says nothing', async () => {
    const files = [
      put('a.JPG'),
      put('b.pdf'),
      put('script.R'),
      put('Makefile', 'all:\n'),
      put('core', Buffer.alloc(9)),
    ]
    expect(await Promise.all(files.map(getFileType))).toEqual(['image', 'document', 'text', 'text', 'other'])
  })
})

describe('a file', () => {
  it('is read as text, as Base64 or in part', async () => {
    const bytes = Buffer.from('\uFEFFä'.repeat(400_000))
    const file = put('big.md', bytes)
    expect((await read(file)) === bytes.toString()).toBe(true)
    const { data, mime } = await read(file, { encoding: 'base64' })
    expect([data === bytes.toString('base64'), mime]).toEqual([true, 'text/markdown'])
    expect(await readChunk(file, bytes.length - 2, 10)).toEqual(Buffer.from('ä'))
    expect(await readChunk(file, bytes.length + 5, 10)).toHaveLength(0)
  })

  it('stays readable through its snapshot when the path leads elsewhere', async () => {
    const file = put('log', 'first')
    const snapshot = await openReadableFileSnapshot(file)
    renameSync(put('next', 'second'), file)
    const streams = [snapshot.createReadStream(), snapshot.createReadStream(2), snapshot.createReadStream(0)]
    expect((await Promise.all(streams.map(buffer))).map(String)).toEqual(['first', 'fi', ''])
    for (const bytes of [6, -1, 0.5]) expect(() => snapshot.createReadStream(bytes)).toThrow(RangeError)
    await snapshot.close()

    symlinkSync(file, path.join(folder, 'link'))
    await expect(openReadableFileSnapshot(path.join(folder, 'link'))).rejects.toThrow(
      'Snapshot source is not a regular file',
    )
    expect(await isSameFile(file, path.join(folder, 'link'))).toBe(false)
    expect(await isSameFile(file, path.join(folder, 'missing'))).toBe(false)
  })
})

describe('a path', () => {
  it('has a status in plain words', async () => {
    const file = put('file')
    const statuses = [
      folder,
      file,
      path.join(file, 'below'),
      path.join(folder, 'no'),
      'relative',
      ' ',
      '/a\0b',
    ]
    expect(await Promise.all(statuses.map(getPathStatus))).toEqual([
      { ok: true, kind: 'directory' },
      { ok: true, kind: 'file' },
      ...Array.from({ length: 5 }, () => ({ ok: false, reason: 'missing' })),
    ])
  })

  it.each([
    ['/data', 'a/../b', '/data/b'],
    ['/', 'b', '/b'],
    ['/data', '/data/b', '/data/b'],
    ['/data', '../data2/x', null],
    ['/data', '.', null],
    ['/data', '/etc/passwd', null],
  ])('below %s: %s is %s', (base, relative, expected) => {
    if (expected) expect(resolveAndValidatePath(base, relative)).toBe(path.resolve(expected))
    else
      expect(() => resolveAndValidatePath(base, relative)).toThrow(
        'Invalid file path: path traversal detected',
      )
  })

  it('is inside another, as the system compares them, links followed where it matters', async () => {
    expect([
      isPathInside('/a/b', '/a'),
      isPathInside('/a', '/a/'),
      isPathInside('/ab', '/a'),
      isPathInside('/a/..cache', '/a'),
    ]).toEqual([true, true, false, true])

    mkdirSync(path.join(folder, 'data'))
    symlinkSync(path.join(folder, 'data'), path.join(folder, 'link'))
    const throughLink = path.join(folder, 'link/new/file')
    expect(isPathInside(throughLink, path.join(folder, 'data'))).toBe(false)
    expect(await isRealPathInside(throughLink, path.join(folder, 'data'))).toBe(true)
  })

  it('ignores letter case where the file system does', () => {
    system.isLinux = false
    expect(isPathInside('/Users/Ann/DATA/x', '/users/ann/data')).toBe(true)
    expect(resolveAndValidatePath('/Users/Ann', '/users/ann/x')).toBe('/users/ann/x')
    system.isLinux = true
    expect(isPathInside('/DATA/x', '/data')).toBe(false)
  })

  it('gets a name that is free and allowed', async () => {
    for (const name of ['Notes.md', 'Notes1.md', 'untitled']) put(name)
    expect(await Promise.all([getName(folder, 'Notes', true), getName(folder, 'Notes', false)])).toEqual([
      'Notes2',
      'Notes',
    ])
    expect([await getName(folder, '...', false), await getName(folder, 'CON', true)]).toEqual([
      'untitled1',
      '_',
    ])
    expect(checkName('notes/plan.md')).toBe('plan.md')
    expect(checkName('x'.repeat(300))).toBe('x'.repeat(255))
  })
})

it('names the files of a conversation once, by what comes first', () => {
  const file = (fileEntryId?: string, filename?: string) => ({
    type: 'file' as const,
    url: 'file:///x',
    mediaType: 'text/plain',
    filename,
    providerMetadata: { zentri: { fileEntryId } },
  })
  const [first, second] = ['0190-aaaaaaaaaaaa', '0190-bbbbbbbbbbbb']
  expect(
    collectAssistantFileAttachments([
      {},
      { parts: [{ type: 'text', text: 'hi' }, file(first, ' a.txt '), file()] },
      { parts: [file(first, 'other'), file(second, '  ')] },
    ]),
  ).toEqual([
    { fileEntryId: first, handle: 'file-aaaaaaaaaaaa', displayName: 'a.txt' },
    { fileEntryId: second, handle: 'file-bbbbbbbbbbbb', displayName: 'file' },
  ])
})
