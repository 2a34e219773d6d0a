import '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { renderHook } from 'vitest-browser-react'

import { PopupHost } from '@renderer/components/kit'
import { renderUi } from '@renderer/components/kit/testing'

import {
  clampOffsets,
  DEFAULT_TRANSFORM,
  getGeometry,
  ImagePreviewService,
  useImagePreviewTransform,
} from '.'

const box = (width: number, height: number) => ({ width, height })

it('fits an image into its room, and lets it be moved up to its edges', () => {
  const at = (zoom: number, rotation = 0) => ({ ...DEFAULT_TRANSFORM, zoom, rotation })
  const room = box(1000, 1000)
  expect(getGeometry(box(2000, 1000), room, at(2))).toEqual({ fitScale: 0.5, maxOffsetX: 500, maxOffsetY: 0 })
  expect(getGeometry(box(2000, 1000), room, at(2, 90))).toEqual({
    fitScale: 0.5,
    maxOffsetX: 0,
    maxOffsetY: 500,
  })
  expect(getGeometry(box(200, 100), room, at(1))).toEqual({ fitScale: 1, maxOffsetX: 0, maxOffsetY: 0 })
  expect(clampOffsets({ ...at(2), offsetX: 900, offsetY: -9 }, box(2000, 1000), room)).toEqual({
    offsetX: 500,
    offsetY: -0,
  })
  expect(getGeometry(box(0, 0), room, at(5)).fitScale).toBe(1)
})

it('keeps every change of the view within its limits', async () => {
  const initialTransform = { rotation: 450, zoom: 10, offsetX: NaN }
  const { result, act } = await renderHook(() => useImagePreviewTransform({ initialTransform }))
  expect(result.current.transform).toEqual({ ...DEFAULT_TRANSFORM, rotation: 90, zoom: 5 })
  expect(result.current.canZoomIn).toBe(false)
  const before = result.current.transform
  await act(() => result.current.zoomIn())
  expect(result.current.transform).toBe(before)
  await act(() => result.current.update({ zoom: 4.9, offsetX: 7 }))
  await act(() => result.current.zoomIn())
  expect(result.current.transform).toMatchObject({ zoom: 5, offsetX: 7 })
  await act(() => result.current.update({ rotation: 0 }))
  await act(() => result.current.rotateLeft())
  expect(result.current.transform).toMatchObject({ rotation: 270, offsetX: 0 })
  await act(() => result.current.reset())
  expect(result.current.transform).toEqual(before)
})

it('shows a drawing over the window, and lets go of it when closed', async () => {
  await renderUi(<PopupHost />)
  const release = vi.spyOn(URL, 'revokeObjectURL')
  const holder = document.createElement('div')
  holder.innerHTML =
    '<svg viewBox="0 0 300 200" width="100%"><rect width="300" height="200" fill="red"/></svg>'
  const closed = ImagePreviewService.show(holder.querySelector('svg')!, { format: 'svg' })
  const image = await vi.waitFor(() => {
    const shown = document.querySelector<HTMLImageElement>('[data-ui~="ui.image-preview"]')
    expect(shown?.naturalWidth).toBe(300)
    return shown!
  })
  await page.getByRole('button', { name: 'Zoom in' }).click()
  await vi.waitFor(() => expect(image.getBoundingClientRect().width).toBe(375))
  await userEvent.keyboard('{Escape}')
  await closed
  expect(release).toHaveBeenCalledWith(image.src)
})

it('says so when a picture is broken', async () => {
  await renderUi(<PopupHost />)
  const closed = ImagePreviewService.show('data:image/png;base64,bm9wZQ==')
  await expect.element(page.getByRole('alert')).toHaveTextContent('The file could not be loaded')
  await userEvent.keyboard('{Escape}')
  await closed
})
