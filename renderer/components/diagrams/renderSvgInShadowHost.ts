import { makeSvgSizeAdaptive } from '@renderer/services/images'

import { sanitizeSvg } from './sanitizeSvg'

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg'

const HOST_STYLE = `
  :host {
    display: block;
    box-sizing: border-box;
    width: 100%;
    height: 100%;
    overflow: hidden;
    /* The page takes both from all its elements. */
    padding: 1em !important;
    border: var(--shadow-host-border, 0.5px solid var(--border)) !important;
    border-radius: var(--shadow-host-border-radius, 8px);
    background-color: var(--shadow-host-background-color, white);
    white-space: normal;
    /* Nothing in a drawing can cover the page around it. */
    contain: paint;
  }
  svg { display: block; margin: auto; max-height: min(70vh, 50rem); }
`

/** Shows a drawing in `host`, where its styles can't reach the page, nor those of the page the drawing. */
export function renderSvgInShadowHost(text: string, host: HTMLElement | null): void {
  if (!host) throw new Error('Host element for SVG rendering is not available.')
  const content = sanitizeSvg(text)
  const root = host.shadowRoot ?? host.attachShadow({ mode: 'open' })
  const style = document.createElement('style')
  style.textContent = HOST_STYLE
  root.replaceChildren(style)

  const svg = content.querySelector('svg')
  if (svg) {
    svg.setAttribute('xmlns', SVG_NAMESPACE)
    // As a picture without a name it would be silent; as a group its texts are read out.
    if (!svg.hasAttribute('aria-label') && !svg.querySelector(':scope > title')) svg.removeAttribute('role')
    root.append(makeSvgSizeAdaptive(svg))
  } else if (content.textContent.trim() || content.firstElementChild) {
    throw new Error(explain(text))
  }
}

function explain(text: string): string {
  const fault = new DOMParser().parseFromString(text, 'image/svg+xml').querySelector('parsererror')
  return fault
    ? `SVG parsing error: ${fault.textContent || 'Unknown parsing error'}`
    : 'Invalid SVG content: The provided string does not contain a valid SVG element.'
}
