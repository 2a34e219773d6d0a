import type { Extension } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { type RefObject, useCallback, useEffect, useMemo, useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { loadLanguageExtension, loadLinterExtension } from './languages'

const logger = loggerService.withContext('CodeEditorHooks')

type Framework = typeof import('./framework')
let framework: Framework | null = null

export function provideFramework(loaded: Framework): void {
  framework = loaded
}

/** Returns CodeMirror, or null until it has loaded. In an open editor it is there at once. */
function useFramework(isNeeded: boolean): Framework | null {
  const [loaded, setLoaded] = useState(framework)
  useEffect(() => {
    if (loaded || !isNeeded) return
    import('./framework').then(setLoaded, (error) => logger.error('The code editor did not load', error))
  }, [loaded, isNeeded])
  return isNeeded ? loaded : null
}

const none: Extension[] = []

/**
 * Syntax highlighting for a language and, with `lint`, its linter. The previous extensions stay until the new ones have
 * loaded.
 */
export function useLanguageExtensions(language: string, lint = false, config?: unknown): Extension[] {
  const [extensions, setExtensions] = useState(none)
  useEffect(() => {
    let isWanted = true
    const loads = [
      loadLanguageExtension(language, config),
      lint ? loadLinterExtension(language, config) : Promise.resolve(undefined),
    ]
    void Promise.all(loads).then((loaded) => {
      const known = loaded.filter((extension) => extension !== undefined)
      // Reuses one empty array, since a new one would reconfigure the editor.
      if (isWanted) setExtensions(known.length > 0 ? known : none)
    })
    return () => {
      isWanted = false
    }
  }, [language, lint, config])
  return extensions
}

/** Keyboard shortcut for saving: Ctrl+S, on a Mac Cmd+S. */
export function useSaveKeymap(onSave: ((text: string) => void) | undefined, enabled = true): Extension[] {
  const loaded = useFramework(Boolean(onSave) && enabled)
  return useMemo(() => {
    if (!loaded || !onSave) return none
    const save = (view: EditorView) => {
      onSave(loaded.readText(view.state))
      return true
    }
    return [loaded.keymap.of([{ key: 'Mod-s', run: save, preventDefault: true }])]
  }, [loaded, onSave])
}

export function useBlurHandler(onBlur: ((text: string) => void) | undefined): Extension[] {
  const loaded = useFramework(Boolean(onBlur))
  return useMemo(() => {
    if (!loaded || !onBlur) return none
    return [loaded.EditorView.domEventHandlers({ blur: (_, view) => onBlur(loaded.readText(view.state)) })]
  }, [loaded, onBlur])
}

export function useHeightListener(onHeightChange: ((height: number) => void) | undefined): Extension[] {
  const loaded = useFramework(Boolean(onHeightChange))
  return useMemo(() => {
    if (!loaded || !onHeightChange) return none
    const listener = loaded.EditorView.updateListener.of((update) => {
      if (update.docChanged || update.heightChanged) onHeightChange(update.view.scrollDOM?.scrollHeight ?? 0)
    })
    return [listener]
  }, [loaded, onHeightChange])
}

export type ScrollToLine = (line: number, options?: { highlight?: boolean }) => void

const FLASH = 'animation-locate-highlight'
/** Time for the editor to render a line that was out of view. */
const DRAW_MS = 200
/** Number of frames to wait after `DRAW_MS` if the line still isn't rendered, as on a busy machine. */
const MORE_FRAMES = 60

function findLineElement(view: EditorView, position: number): HTMLElement | null {
  const { node } = view.domAtPos(position)
  const element = node instanceof HTMLElement ? node : node.parentElement
  return element?.closest<HTMLElement>('.cm-line') ?? null
}

function flashWhenDrawn(view: EditorView, position: number, framesLeft = MORE_FRAMES): void {
  if (!view.dom.isConnected) return
  const line = findLineElement(view, position)
  if (line) flash(view, line)
  else if (framesLeft > 0) requestAnimationFrame(() => flashWhenDrawn(view, position, framesLeft - 1))
}

function flash(view: EditorView, line: HTMLElement): void {
  view.dom.querySelector(`.${FLASH}`)?.classList.remove(FLASH)
  line.classList.add(FLASH)
  line.addEventListener('animationend', () => line.classList.remove(FLASH), { once: true })
}

/** Returns a function that scrolls to a line, counted from 1; with `highlight` the line flashes. */
export function useScrollToLine(ref: RefObject<EditorView | null>): ScrollToLine {
  return useCallback(
    (lineNumber, { highlight = false } = {}) => {
      const view = ref.current
      if (!view) return
      const { doc } = view.state
      const { from } = doc.line(Math.max(1, Math.min(lineNumber, doc.lines)))
      // `isNear` is needed, since CodeMirror renders the line of the cursor even when it is far out of view.
      const isNear = from >= view.viewport.from && from <= view.viewport.to
      const element = isNear && findLineElement(view, from)
      if (element) {
        element.scrollIntoView({ behavior: 'smooth', block: 'center', inline: 'nearest' })
        if (highlight) requestAnimationFrame(() => flash(view, element))
        return
      }
      // Takes the class from the view, which saves loading CodeMirror here.
      const { scrollIntoView } = view.constructor as typeof EditorView
      view.dispatch({ effects: scrollIntoView(from, { y: 'start' }) })
      if (highlight) setTimeout(flashWhenDrawn, DRAW_MS, view, from)
    },
    [ref],
  )
}
