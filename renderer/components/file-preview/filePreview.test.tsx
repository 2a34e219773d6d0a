import { mainProcess } from '@renderer/services/testing'

import type { PhysicalFileMetadata } from '@shared/data/file'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import { CodeStyleContext } from '@renderer/components/message/code/CodeStyleProvider'

import { FilePreview } from '.'
import { createFilePreviewRegistry, type FilePreviewPlugin } from './plugins'

const times = { size: 10, createdAt: 0, modifiedAt: 0 }
const describe = (type: string) => ({ kind: 'file', type, mime: '', ...times }) as PhysicalFileMetadata
const readText = vi.fn((path: string) => Promise.resolve(`# ${path}`))
window.api.fs = { readText } as unknown as typeof window.api.fs

const codeStyle = { highlightStreamingCode: () => new Promise(() => {}), cleanupTokenizers() {} }
const draw = (props: Parameters<typeof FilePreview>[0]) => (
  <CodeStyleContext value={codeStyle as never}>
    <div style={{ height: 300 }}>
      <FilePreview {...props} />
    </div>
  </CodeStyleContext>
)
const answer = (metadata: (path: string) => unknown) =>
  mainProcess.answer<{ path: string }>('file.get_metadata', ({ path }) => metadata(path))

it('says why there is nothing to see', async () => {
  const folder = { kind: 'directory', ...times }
  const found: Record<string, unknown> = { '/a': folder, '/gone': null, '/x.md': describe('other') }
  const cases = [
    ['a.md', 'No file to show'],
    ['/a', 'This is a folder'],
    ['/gone', 'The file is not available'],
    ['/x.md', 'No preview for this file type'],
  ] as const
  answer((path) => found[path])
  for (const [filePath, title] of cases) {
    const screen = await renderUi(draw({ filePath }))
    await expect.element(page.getByText(title)).toBeVisible()
    await screen.unmount()
  }
})

it('shows the file that is asked for now, also when an earlier one answers late', async () => {
  const late = Promise.withResolvers<unknown>()
  answer((path) => (path === '/a.md' ? late.promise : describe('text')))
  const screen = await renderUi(draw({ filePath: '/a.md' }))
  await screen.rerender(draw({ filePath: '/b.md' }))
  const heading = page.getByRole('heading')
  await expect.element(heading).toHaveTextContent('/b.md')
  late.resolve(describe('text'))
  await screen.rerender(draw({ filePath: '/b.md', refreshKey: 1 }))
  await vi.waitFor(() => expect(readText.mock.calls).toEqual([['/b.md'], ['/b.md']]))
  await expect.element(heading).toHaveTextContent('/b.md')
})

it('shows the text of a note without what the file says about itself', async () => {
  answer(() => describe('text'))
  readText.mockResolvedValueOnce('---\ntitle: "Tea"\ntags:\n  - herbs\n---\n\nMint and sage')
  await renderUi(draw({ filePath: '/tea.md' }))
  await expect.element(page.getByText('Mint and sage')).toBeVisible()
  expect(page.getByText('herbs').elements()).toEqual([])
})

it('shows an address as it was written, and wrapped prose as one paragraph', async () => {
  answer(() => describe('text'))
  const prose = ['The oak came late, so that the wardrobe is only ready on the', '22nd of January.']
  readText.mockResolvedValueOnce(['Ana Ribeiro', '4050 Porto', '', ...prose].join('\n'))
  await renderUi(draw({ filePath: '/letter.md' }))
  const lines = () => page.getByText(/Porto|January/).elements() as HTMLElement[]
  await vi.waitFor(() =>
    expect(lines().map((line) => line.innerText)).toEqual(['Ana Ribeiro\n4050 Porto', prose.join(' ')]),
  )
})

it('puts the tools of a file into the header, where there is one', async () => {
  answer(() => describe('text'))
  await renderUi(draw({ filePath: '/a.md', header: 'Plan' }))
  const header = page.getByTestId('file-preview-header')
  await expect.element(header).toHaveTextContent('Plan')
  await header.getByRole('radio', { name: 'Markdown' }).click()
  await expect.element(page.getByText('# /a.md')).toBeVisible()
})

it('refuses two views for one kind of file', () => {
  const plugin = (...extensions: string[]) => ({ id: 'x', extensions }) as unknown as FilePreviewPlugin
  const create = (...extensionPlugins: FilePreviewPlugin[]) => createFilePreviewRegistry({ extensionPlugins })
  expect(() => create(plugin('md'), plugin('md'))).toThrow('Duplicate file preview extension: md')
  expect(() => create(plugin('.md'))).toThrow('Invalid file preview extension: .md')
})
