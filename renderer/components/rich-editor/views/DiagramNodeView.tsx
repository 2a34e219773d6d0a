import { TextSelection } from '@tiptap/pm/state'
import { type MouseEvent, useCallback, useEffect, useLayoutEffect, useState } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'
import { useTheme } from '@renderer/hooks/useTheme'

import { PaperHost, TransparentHost, WhiteHost } from '../../diagrams/hosts'
import { type RenderAction, useDebouncedRender } from '../../diagrams/useDebouncedRender'
import { canBeDrawn, getSpecialKind, type SpecialKind } from '../../message/code/specialViews'
import { onDrawAllDiagrams } from '../code/drawAllDiagrams'
import type { NodeViewProps } from './portals'

const HOSTS: Partial<Record<SpecialKind, typeof WhiteHost>> = { mermaid: TransparentHost, svg: PaperHost }

/** The picture that a code block describes. The block shows it once it is drawn, and until then its code. */
export function DiagramNodeView({ node, editor, getPos, element }: NodeViewProps) {
  const source = node.textContent
  const kind = getSpecialKind(String(node.attrs.language ?? ''), source) ?? 'svg'
  const [plantUmlServer] = usePreference('chat.code.plantuml_server')
  const [isWanted] = usePreference('chat.code.fancy_block')
  const isDark = useTheme().theme === 'dark'
  const canDraw = useIsNear(element) && isWanted && canBeDrawn(kind, plantUmlServer)

  const [drawn, setDrawn] = useState<string>()
  const render = useCallback<RenderAction>(
    async (text, container, signal) => {
      const { drawDiagram, renderSvgInShadowHost } = await import('@renderer/components/diagrams')
      const width = element.clientWidth
      const drawing = await drawDiagram({ kind, source: text, width, isDark, plantUmlServer, signal })
      if (signal.aborted) return
      renderSvgInShadowHost(drawing, container)
      setDrawn(text)
    },
    [element, kind, isDark, plantUmlServer],
  )
  const { containerRef, error } = useDebouncedRender(canDraw ? source : '', render)

  const isDrawn = isWanted && drawn === source
  useLayoutEffect(() => {
    element.toggleAttribute('data-drawn', isDrawn)
  }, [element, isDrawn])

  const write = (event: MouseEvent) => {
    const position = getPos()
    if (!editor.isEditable || event.button !== 0 || position === undefined) return
    event.preventDefault()
    editor.view.focus()
    const { doc, tr } = editor.state
    editor.view.dispatch(tr.setSelection(TextSelection.create(doc, position + 1)).scrollIntoView())
  }
  const Host = HOSTS[kind] ?? WhiteHost
  return (
    <Host
      ref={containerRef}
      className="note-diagram cursor-text"
      contentEditable={false}
      data-waiting={(canDraw && drawn !== source && !error) || undefined}
      // Screen readers have the code, in which the cursor can go.
      aria-hidden
      onMouseDown={write}
      // A link in it is text to write in.
      onClick={(event) => editor.isEditable && event.preventDefault()}
    />
  )
}

/** Whether it is in sight or will be soon, or is wanted all the same. */
function useIsNear(element: Element): boolean {
  const [isNear, setIsNear] = useState(false)
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => setIsNear(entries.at(-1)!.isIntersecting), {
      scrollMargin: '300px',
    })
    observer.observe(element)
    const stopListening = onDrawAllDiagrams(() => setIsNear(true))
    return () => {
      observer.disconnect()
      stopListening()
    }
  }, [element])
  return isNear
}
