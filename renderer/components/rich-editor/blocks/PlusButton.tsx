import { computePosition, type ComputePositionConfig } from '@floating-ui/dom'
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { type ReactNode, useEffect, useRef } from 'react'

import { findElementNextToCoords } from './findElementNextToCoords'

const plusButtonPluginDefaultKey = new PluginKey('plusButton')

interface PlusButtonProps {
  editor: Editor
  children: ReactNode
  className?: string
  pluginKey?: PluginKey
  /** The block beside which it stands. */
  onNodeChange?: (block: { node: Node | undefined; pos: number | undefined }) => void
  onElementClick?: (event: MouseEvent) => void
  computePositionConfig?: ComputePositionConfig
}

const POSITION: ComputePositionConfig = { placement: 'left-start', strategy: 'absolute' }

/** Follows the block under the pointer. */
export function PlusButton({
  editor,
  children,
  className = 'plusButton',
  pluginKey = plusButtonPluginDefaultKey,
  onNodeChange,
  onElementClick,
  computePositionConfig,
}: PlusButtonProps) {
  const ref = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = ref.current
    if (!element || editor.isDestroyed) return
    const { plugin, unbind } = PlusButtonPlugin({
      editor,
      element,
      pluginKey,
      computePositionConfig: { ...POSITION, ...computePositionConfig },
      onElementClick,
      onNodeChange,
    })
    editor.registerPlugin(plugin)
    return () => {
      if (!editor.isDestroyed) editor.unregisterPlugin(pluginKey)
      unbind()
    }
  }, [editor, pluginKey, computePositionConfig, onElementClick, onNodeChange])
  return (
    <div
      ref={ref}
      data-ui="ui.plus-button"
      className={className}
      style={{ visibility: 'hidden', position: 'absolute' }}
    >
      {children}
    </div>
  )
}

interface PluginOptions extends Required<Pick<PlusButtonProps, 'editor' | 'pluginKey'>> {
  element: HTMLElement
  computePositionConfig: ComputePositionConfig
  onElementClick: PlusButtonProps['onElementClick']
  onNodeChange: PlusButtonProps['onNodeChange']
}

function PlusButtonPlugin(options: PluginOptions): { plugin: Plugin; unbind: () => void } {
  const { editor, element, pluginKey, computePositionConfig, onElementClick, onNodeChange } = options
  const listening = new AbortController()
  const { signal } = listening
  let shown: Element | undefined
  let frame = 0

  const hide = () => {
    // Where it was there may soon be no text, and the note would scroll as far as that.
    Object.assign(element.style, { visibility: 'hidden', top: '0' })
    shown = undefined
  }
  const follow = ({ clientY }: MouseEvent) => {
    if (!editor.isEditable) return hide()
    const { resultElement: block, resultNode, pos } = findElementNextToCoords({ y: clientY, editor })
    if (!block || block === shown) return
    shown = block
    onNodeChange?.({ node: resultNode, pos })
    void computePosition(block, element, computePositionConfig).then(({ x, y }) => {
      Object.assign(element.style, { left: `${x}px`, top: `${y}px`, visibility: 'visible' })
    })
  }
  element.parentElement?.addEventListener(
    'mousemove',
    (event) => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => follow(event))
    },
    { signal },
  )
  element.parentElement?.addEventListener('mouseleave', hide, { signal })
  element.addEventListener('click', (event) => onElementClick?.(event), { signal })
  const plugin = new Plugin({
    key: pluginKey,
    props: {
      handleKeyDown: () => {
        hide()
        return false
      },
    },
  })
  const unbind = () => {
    cancelAnimationFrame(frame)
    listening.abort()
  }
  return { plugin, unbind }
}
