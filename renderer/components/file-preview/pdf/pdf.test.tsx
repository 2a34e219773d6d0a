import { mainProcess } from '@renderer/services/testing'

import { expect, it, vi } from 'vitest'

import { PdfFileRangeTransport } from './PdfFileRangeTransport'
import { createPinch } from './pinch'

const MIB = 1024 * 1024
const handle = { kind: 'path', path: '/a.pdf' } as never

interface Read {
  options: { offset: number; length: number }
}

function createTransport(size: number, versionAt: (read: number) => object = () => ({ mtime: 1, size })) {
  const asked: [number, number][] = []
  mainProcess.answer<Read>('file.read', ({ options: { offset, length } }) => {
    asked.push([offset, length])
    return { content: new Uint8Array(length).fill(asked.length), mime: '', version: versionAt(asked.length) }
  })
  const onError = vi.fn()
  const transport = new PdfFileRangeTransport(handle, size, onError)
  const delivered = vi.fn()
  transport.transportReady(delivered)
  return { transport, onError, delivered, asked }
}

it('reads long ranges in pieces and hands them over as one', async () => {
  const { transport, delivered, asked } = createTransport(20 * MIB)
  await transport.readRange(100, 100 + 2.5 * MIB)
  expect(asked).toEqual([
    [100, MIB],
    [100 + MIB, MIB],
    [100 + 2 * MIB, MIB / 2],
  ])
  const { begin, chunk } = delivered.mock.calls[0]![0] as { begin: number; chunk: Uint8Array }
  expect([begin, chunk.length, chunk[0], chunk.at(-1)]).toEqual([100, 2.5 * MIB, 1, 3])
})

it('ends at the first failure: a file that changes, a range that is too long', async () => {
  const cases = [
    [2 * MIB, 'PDF file changed during range read'],
    [16 * MIB + 1, 'PDF byte range is too large to assemble: 16777217 bytes exceeds 16777216'],
  ] as const
  for (const [end, message] of cases) {
    const size = 20 * MIB
    const { transport, onError, delivered, asked } = createTransport(size, (read) => ({ mtime: read, size }))
    transport.requestDataRange(0, end)
    await vi.waitFor(() => expect(onError).toHaveBeenCalledOnce())
    expect((onError.mock.calls[0]![0] as Error).message).toContain(message)
    const reads = asked.length
    transport.requestDataRange(0, MIB)
    expect([asked.length, delivered.mock.calls.length]).toEqual([reads, 0])
  }
})

it('takes many small steps of a touch pad for one pinch', () => {
  const pinch = createPinch()
  const step = (deltaY: number, timeStamp: number) => pinch({ deltaMode: 0, deltaY, timeStamp })
  expect([
    step(0.5, 1000),
    step(-100, 1010)! > 1,
    step(0.5, 2000),
    step(0.5, 2300),
    step(0.5, 2310)! < 1,
  ]).toEqual([undefined, true, undefined, undefined, true])
})
