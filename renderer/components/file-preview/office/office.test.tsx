import { describe, expect, it } from 'vitest'

import { Archive, ArchiveTooLargeError, findEndOfCentralDirectory } from './archive'
import { sanitizeHyperlinks } from './paper'

const number = (value: number, length: number) =>
  Array.from({ length }, (_, index) => Math.floor(value / 256 ** index) % 256)
const letters = (text: string) => [...new TextEncoder().encode(text)]

/** An archive with one file; `size` is what it says of it. */
async function pack(content: string, size = content.length, comment: number[] = []) {
  const stream = new Blob([content]).stream().pipeThrough(new CompressionStream('deflate-raw'))
  const packed = [...new Uint8Array(await new Response(stream).arrayBuffer())]
  const common = [
    ...number(8, 2),
    ...number(0, 8),
    ...number(packed.length, 4),
    ...number(size, 4),
    ...number(1, 2),
  ]
  const local = [...letters('PK'), 3, 4, 0, 0, 0, 0, ...common, 0, 0, ...letters('a'), ...packed]
  const entry = [...letters('PK'), 1, 2, 0, 0, 0, 0, 0, 0, ...common, ...number(0, 16), ...letters('a')]
  const end = [
    ...letters('PK'),
    5,
    6,
    ...number(0, 8),
    ...number(entry.length, 4),
    ...number(local.length, 4),
  ]
  return new Uint8Array([...local, ...entry, ...end, ...number(comment.length, 2), ...comment])
}

describe('an archive', () => {
  it('gives what was put into it', async () => {
    const archive = new Archive(await pack('Hello '.repeat(99)))
    expect([await archive.readText('a'), archive.has('b')]).toEqual(['Hello '.repeat(99), false])
  })

  it('is refused when it is too much for the memory, and when it hides that', async () => {
    const honest = await pack('x', 301 * 1024 * 1024)
    expect(() => new Archive(honest)).toThrow(ArchiveTooLargeError)
    const liar = new Archive(await pack('x'.repeat(1_000_000), 10))
    await expect(liar.verify()).rejects.toThrow(ArchiveTooLargeError)
  })

  it('ends where its file ends', async () => {
    const signature = [...letters('PK'), 5, 6, ...number(0, 18)]
    const plain = await pack('x')
    const commented = await pack('x', 1, [...signature, 0])
    expect(findEndOfCentralDirectory(commented)).toBe(plain.length - 22)
    expect(findEndOfCentralDirectory(new Uint8Array(signature))).toBe(0)
    for (const bytes of [plain.subarray(0, -1), new Uint8Array([...plain, 0]), new Uint8Array(21)]) {
      expect(() => findEndOfCentralDirectory(bytes)).toThrow('DOCX preview requires a valid ZIP archive')
    }
  })
})

it('keeps links that lead to the web or stay in the document', () => {
  const addresses = [
    'https://a.example/',
    'mailto:a@a.example',
    '#end',
    'javascript:alert(1)',
    'file:///etc',
    'a.html',
    '//b',
  ]
  const body = document.createElement('div')
  body.innerHTML = addresses.map((address) => `<a href="${address}">x</a>`).join('')
  sanitizeHyperlinks(body)
  const links = [...body.querySelectorAll('a')]
  expect(links.flatMap((link) => link.getAttribute('href') ?? [])).toEqual(addresses.slice(0, 3))
  expect(links.every((link) => link.rel === 'noopener noreferrer' && link.textContent === 'x')).toBe(true)
})
