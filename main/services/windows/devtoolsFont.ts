import type { AppWindow } from '@runtime'

import { loggerService } from '../../core/logger'
import { isDev, isWin } from '../../core/platform'

const logger = loggerService.withContext('DevtoolsFont')

/** On Windows the developer tools come in a font that is hard to read. */
export function replaceDevtoolsFont({ page }: AppWindow): void {
  if (!isWin || !isDev) return
  page.on('devtools-opened', (devtools) => {
    devtools
      .executeScript(`(${String(useReadableFonts)})()`)
      .catch((error) => logger.warn('The developer tools keep their font', error))
  })
}

/** Runs in the page of the developer tools, so it may use nothing outside of itself. */
function useReadableFonts(): void {
  const addStyle = (parent: Node, text: string) => {
    const style = document.createElement('style')
    style.textContent = text
    parent.appendChild(style)
    return style
  }
  const replace = () => {
    addStyle(
      document.head,
      `:root {
        --source-code-font-family: consolas !important;
        --source-code-font-size: 12px;
        --monospace-font-family: consolas !important;
        --monospace-font-size: 12px;
        --default-font-family: system-ui, sans-serif;
        --default-font-size: 12px;
        --ref-palette-neutral99: #ffffffff;
      }
      .theme-with-dark-background { --sys-color-base: var(--ref-palette-secondary25); }
      body { --sys-color-base: var(--ref-palette-neutral100); }`,
    )
    for (const element of document.querySelectorAll('.platform-windows')) {
      element.classList.remove('platform-windows')
    }
    const key = 'overridden-dev-tools-font'
    const dressTooltips = () => {
      for (const { shadowRoot } of document.querySelectorAll('.editor-tooltip-host')) {
        if (!shadowRoot || shadowRoot.querySelector(`[data-key="${key}"]`)) continue
        const list = '.cm-tooltip-autocomplete > ul[role=listbox] { font-family: consolas !important }'
        addStyle(shadowRoot, list).dataset.key = key
      }
    }
    dressTooltips()
    new MutationObserver(dressTooltips).observe(document.body, { childList: true })
  }
  if (document.readyState === 'complete') replace()
  else addEventListener('load', replace)
}
