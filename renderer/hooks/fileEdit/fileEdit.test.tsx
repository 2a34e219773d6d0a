import { mainProcess } from '@renderer/services/testing'

import { createFilePathHandle, fileErrorCodes, type FileVersion } from '@shared/data/file'
import { IpcError } from '@shared/ipc/IpcError'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import {
  changePlaceOfEditedFiles,
  decodeFileText,
  encodeFileText,
  getFileEditSession,
  MAX_EDITABLE_BYTES,
  readFile,
  useFileEditSession,
} from '.'

const bytes = (text: string) => new TextEncoder().encode(text)

describe('a text', () => {
  it.each([
    ['\uFEFFone\r\ntwo\r\n', { content: 'one\ntwo\n', lineEnding: 'crlf', hasBom: true }],
    ['one\ntwo', { content: 'one\ntwo', lineEnding: 'lf', hasBom: false }],
  ])('comes back as it was read: %j', (text, expected) => {
    const read = decodeFileText(bytes(text))
    expect(read).toEqual(expected)
    expect(encodeFileText(read.content, read.lineEnding, read.hasBom)).toEqual(bytes(text))
  })

  it.each([
    ['one\r\ntwo\n', 'mixed-line-endings'],
    ['one\rtwo', 'mixed-line-endings'],
    ['one\0', 'encoding'],
  ])('that would not come back is refused: %j', (text, reason) => {
    expect(() => decodeFileText(bytes(text))).toThrow(reason)
  })

  it('in another encoding is refused', () => {
    expect(() => decodeFileText(new Uint8Array([0x66, 0xfc, 0x72]))).toThrow('encoding')
  })
})

// ---- editing, with a disk as the main process keeps it --------------------------------------------------------------

let disk: { text: string; mtime: number }
let written: string[]
const versionOf = () => ({ mtime: disk.mtime, size: bytes(disk.text).length })
const change = (text: string) => (disk = { text, mtime: disk.mtime + 1000 })

beforeEach(() => {
  disk = { text: '\uFEFFone\r\n', mtime: 1000 }
  written = []
  mainProcess.answer('file.get_metadata', () => ({ size: versionOf().size }))
  mainProcess.answer('file.read', () => ({ content: bytes(disk.text), mime: '', version: versionOf() }))
  mainProcess.answer(
    'file.write_if_unchanged',
    ({ data, expectedVersion }: { data: Uint8Array; expectedVersion: FileVersion }) => {
      if (expectedVersion.mtime !== disk.mtime) throw new IpcError(fileErrorCodes.STALE_VERSION)
      const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(data)
      written.push(text)
      change(text)
      return versionOf()
    },
  )
})

let files = 0
async function edit() {
  const handle = createFilePathHandle(`/notes/${++files}.txt`)
  const hook = await renderHook(() => useFileEditSession(handle))
  await vi.waitFor(() => expect(hook.result.current.draft).toBe('one\n'))
  return hook
}

it('refuses a large file without reading it', async () => {
  mainProcess.answer('file.get_metadata', () => ({ size: MAX_EDITABLE_BYTES + 1 }))
  mainProcess.answer('file.read', () => expect.unreachable())
  await expect(readFile(createFilePathHandle('/large'))).rejects.toThrow('size')
})

it('stores what is typed, in the form that the file had', async () => {
  const { result, act, unmount } = await edit()
  await act(() => result.current.setDraft('one\ntwo\n'))
  expect(result.current.isDirty).toBe(true)
  await act(() => result.current.save())
  expect(written).toEqual(['\uFEFFone\r\ntwo\r\n'])
  await act(() => result.current.setDraft('three'))
  // Leaving stores the rest at once.
  await unmount()
  await vi.waitFor(() => expect(written.at(-1)).toBe('\uFEFFthree'))
})

it('sends of a long text only what has changed, and all of it when the file says something else', async () => {
  const { result, act } = await edit()
  const lines = 'line\n'.repeat(10_000)
  await act(() => result.current.setDraft(lines))
  await act(() => result.current.save())
  const edits: unknown[] = []
  mainProcess.answer('file.edit_if_unchanged', ({ edit: sent }: { edit: unknown }) => {
    edits.push(sent)
    return edits.length > 1 ? null : versionOf()
  })
  const changed = lines.replace('line\nline', 'line\nnew\nline')
  await act(() => result.current.setDraft(changed))
  await act(() => result.current.save())
  expect(edits).toEqual([{ at: 7, removed: '', added: 'new\r\n' }])
  expect(written).toHaveLength(1)
  await act(() => result.current.setDraft(lines))
  await act(() => result.current.save())
  expect(written.at(-1)).toBe(`\uFEFF${lines.replaceAll('\n', '\r\n')}`)
  expect(result.current.isDirty).toBe(false)
})

it('keeps the text that somebody else has written, until the user chooses', async () => {
  const kept: (string | undefined)[] = []
  mainProcess.answer('notes.keep_unsaved', ({ text }: { text?: { data: Uint8Array } }) => {
    kept.push(text && new TextDecoder().decode(text.data))
  })
  const { result, act } = await edit()
  change('from a shell\r\n')
  await act(() => result.current.setDraft('mine'))
  await act(() => result.current.save())
  expect(result.current.conflict).toBe(true)
  expect(disk.text).toBe('from a shell\r\n')
  await act(() => result.current.setDraft('still mine'))
  await act(() => result.current.save())
  expect(written).toEqual([])
  // A window that hangs would take it along.
  expect(kept).toEqual(['mine', 'still mine'])

  await act(() => result.current.overwrite())
  expect(kept.at(-1)).toBeUndefined()
  expect(result.current).toMatchObject({ conflict: false, isDirty: false })
  expect(disk.text).toBe('still mine')
  change('again\n')
  await act(() => result.current.reload())
  expect(result.current.draft).toBe('again\n')
})

it('keeps what was stored while the file was looked at', async () => {
  const { result, act } = await edit()
  const asked = { content: bytes(disk.text), mime: '', version: versionOf() }
  let answer = () => {}
  mainProcess.answer('file.read', () => new Promise((resolve) => (answer = () => resolve(asked))))
  const looking = getFileEditSession(createFilePathHandle(`/notes/${files}.txt`)).refresh()
  await act(() => result.current.setDraft('mine'))
  await act(() => result.current.save())
  await act(async () => {
    answer()
    await looking
  })
  expect(result.current.draft).toBe('mine')
})

it('keeps a text whose file is gone as a note once nobody sees it any more', async () => {
  const { result, act, unmount } = await edit()
  mainProcess.answer('file.write_if_unchanged', () => {
    throw new Error('no such file')
  })
  const kept: string[] = []
  mainProcess.answer('notes.store_last', ({ data }: { data: Uint8Array }) => {
    kept.push(new TextDecoder().decode(data))
    mainProcess.answer('file.write_if_unchanged', () => kept.push('again'))
    mainProcess.answer('file.read', () => {
      throw new Error('no such file')
    })
    return '/notes/Other.md'
  })
  await act(() => result.current.setDraft('mine'))
  await act(() => result.current.save())
  expect(kept).toEqual([])
  const session = getFileEditSession(result.current.handle)
  await unmount()
  await vi.waitFor(() => expect(session.getState().readError).toBeDefined())
  expect(kept).toEqual(['mine'])
})

it('goes on when only the time of the file has changed, or it already holds the draft', async () => {
  const { result, act } = await edit()
  change(disk.text)
  await act(() => result.current.setDraft('two'))
  await act(() => result.current.save())
  expect(written).toEqual(['\uFEFFtwo'])
  change('\uFEFFthree')
  await act(() => result.current.setDraft('three'))
  await act(() => result.current.save())
  expect(written).toHaveLength(1)
  expect(result.current).toMatchObject({ conflict: false, isDirty: false })
})

it('takes no foreign text for its own after a write whose record failed', async () => {
  const { result, act } = await edit()
  mainProcess.answer('file.write_if_unchanged', () => {
    change('foreign')
    throw new IpcError(fileErrorCodes.COMMITTED_METADATA_PENDING)
  })
  await act(() => result.current.setDraft('mine'))
  await act(() => result.current.save())
  expect(result.current.conflict).toBe(true)
})

it('follows its file also while another page is shown', async () => {
  const session = getFileEditSession(createFilePathHandle('/notes/New note.txt'))
  const hide = session.open()
  await vi.waitFor(() => expect(session.getState().draft).toBe('one\n'))
  hide()
  await changePlaceOfEditedFiles('/notes', async () => '/papers')
  onTestFinished(session.open())
  const places: string[] = []
  mainProcess.answer('file.write_if_unchanged', ({ handle }: { handle: { path: string } }) => {
    places.push(handle.path)
    return versionOf()
  })
  session.setDraft('two')
  await session.save()
  expect(places).toEqual(['/papers/New note.txt'])
})

it('goes on in a file that another window has moved, also while it is read or stored', async () => {
  let folder = '/a'
  const unlessMoved = ({ handle }: { handle: { path: string } }) => {
    if (handle.path === `${folder}/Plan.md`) return versionOf()
    throw new Error('no such file')
  }
  const move = (to: string) => {
    mainProcess.emit('file.moved', { from: folder, to })
    folder = to
  }
  mainProcess.answer('file.get_metadata', (handle: { path: string }) => {
    if (folder === '/a') move('/b')
    return unlessMoved({ handle })
  })
  const session = getFileEditSession(createFilePathHandle('/a/Plan.md'))
  onTestFinished(session.open())
  await vi.waitFor(() => expect(session.getState().draft).toBe('one\n'))

  mainProcess.answer('file.write_if_unchanged', (input: { handle: { path: string } }) => {
    if (folder === '/b') move('/c')
    return unlessMoved(input)
  })
  session.setDraft('two')
  await session.save()
  const handle = createFilePathHandle('/c/Plan.md')
  expect(session.getState()).toMatchObject({ handle, isDirty: false, lastWriteError: null })
  expect(getFileEditSession(handle)).toBe(session)
})
