import { useEffect, useEffectEvent } from 'react'

interface KeyboardNavOptions<Item extends { key: string }> {
  isOpen: boolean
  focusedKey: string | null
  /** Those that can be chosen, in their order. */
  items: readonly Item[]
  pageSize?: number
  /** Several can be chosen. */
  multiple: boolean
  onClose: () => void
  onFocus: (item: Item) => void
  onSelect: (item: Item) => void
}

/** Arrow keys, pages, Enter and Escape, wherever in the window the focus is. */
export function useModelListKeyboardNav<Item extends { key: string }>({
  isOpen,
  focusedKey,
  items,
  pageSize = 12,
  multiple,
  onClose,
  onFocus,
  onSelect,
}: KeyboardNavOptions<Item>): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    // While an input method is at work, the keys are its own.
    if (event.isComposing || event.keyCode === 229) return
    const last = items.length - 1
    const at = items.findIndex(({ key }) => key === focusedKey)
    const moveTo = (index: number) => onFocus(items[at < 0 ? 0 : index]!)
    switch (event.key) {
      case 'ArrowUp':
        moveTo(at <= 0 ? last : at - 1)
        break
      case 'ArrowDown':
        moveTo(at === last ? 0 : at + 1)
        break
      case 'PageUp':
        moveTo(Math.max(at - pageSize, 0))
        break
      case 'PageDown':
        moveTo(Math.min(at + pageSize, last))
        break
      case 'Enter':
        if ((event.target as Element).closest?.('button')) return
        if (at >= 0) onSelect(items[at]!)
        break
      case ' ':
        // It ticks, as in every such list, until a search is written.
        if (!multiple || at < 0 || !(event.target instanceof HTMLInputElement) || event.target.value) return
        onSelect(items[at]!)
        break
      case 'Escape':
        onClose()
        break
      default:
        return
    }
    event.preventDefault()
    event.stopPropagation()
  })
  const isListening = isOpen && items.length > 0
  useEffect(() => {
    if (!isListening) return
    const handle = (event: KeyboardEvent) => press(event)
    window.addEventListener('keydown', handle, true)
    return () => window.removeEventListener('keydown', handle, true)
  }, [isListening])
}
