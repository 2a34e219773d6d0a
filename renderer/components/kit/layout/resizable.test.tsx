import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { ResizableHandle, ResizablePanel, ResizablePanelGroup } from '..'
import { renderUi } from '../testing'

it('moves the border between two panels, and leaves each its least', async () => {
  const keep = vi.fn()
  await renderUi(
    <div style={{ width: 401, height: 100 }}>
      <ResizablePanelGroup onLayoutChange={keep}>
        <ResizablePanel id="code" defaultSize={50} minSize={25} />
        <ResizableHandle aria-label="Width" />
        <ResizablePanel id="preview" defaultSize={50} minSize={25} />
      </ResizablePanelGroup>
    </div>,
  )
  const handle = page.getByRole('separator', { name: 'Width' }).element()
  const { left } = handle.getBoundingClientRect()
  const move = (type: string, clientX: number) =>
    handle.dispatchEvent(new PointerEvent(type, { clientX, bubbles: true, cancelable: true }))
  move('pointerdown', left)
  move('pointermove', left + 40)
  await vi.waitFor(() => expect(handle.ariaValueNow).toBe('60'))
  move('pointermove', left + 190)
  move('pointerup', left + 190)
  await vi.waitFor(() => expect(keep).toHaveBeenLastCalledWith({ code: 75, preview: 25 }))
  handle.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft', bubbles: true }))
  await vi.waitFor(() => expect(keep).toHaveBeenLastCalledWith({ code: 70, preview: 30 }))
})
