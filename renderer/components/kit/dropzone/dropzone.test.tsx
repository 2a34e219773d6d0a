import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { Dropzone, DropzoneEmptyState, type DropzoneProps } from '..'
import { renderUi } from '../testing'

const png = new File(['png'], 'a.png', { type: 'image/png' })
const text = new File(['text'], 'a.txt', { type: 'text/plain' })

function drop(...files: File[]) {
  const dataTransfer = new DataTransfer()
  for (const file of files) dataTransfer.items.add(file)
  const area = page.getByRole('button').element()
  area.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }))
}

async function setUp(props: DropzoneProps) {
  const onDrop = vi.fn()
  const onError = vi.fn()
  await renderUi(
    <Dropzone {...props} onDrop={onDrop} onError={onError}>
      <DropzoneEmptyState />
    </Dropzone>,
  )
  return { onDrop, onError }
}

it.each<[string, DropzoneProps, File[], string | null]>([
  ['one picture', { accept: { 'image/png': ['.png'] } }, [png], null],
  ['another type', { accept: { 'image/png': ['.png'] } }, [text], 'File type must be image/png'],
  ['a picture by its ending', { accept: { 'image/x-own': ['.PNG'] } }, [png], null],
  ['too many files', {}, [png, text], 'Too many files'],
  ['one bad file among good ones', { maxFiles: 3, minSize: 4 }, [text, png], 'File is smaller than 4 B'],
])('judges %s', async (_name, props, files, problem) => {
  const { onDrop, onError } = await setUp(props)
  drop(...files)
  expect(onError.mock.calls.map(([error]) => error.message)).toEqual(problem ? [problem] : [])
  expect(onDrop.mock.calls.map(([accepted]) => accepted)).toEqual(problem ? [] : [files])
})

it('says what it takes, until there are files', async () => {
  const accept = { 'image/png': ['.png'], 'image/jpeg': ['.jpg'] }
  await setUp({ accept, maxSize: 5 * 1024 * 1024 })
  await expect.element(page.getByText('Accepts image/png and image/jpeg less than 5.0 MB.')).toBeVisible()
})
