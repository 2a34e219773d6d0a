import { isHeavyDrawing } from '@shared/utils/heavyDrawings'
import DOMPurify from 'dompurify'

import i18n from '@renderer/i18n'
import { parseSvg } from '@renderer/services/images/heavyDrawings'

/** Controls that would pass for those of the application. */
const CONTROLS = ['form', 'input', 'button', 'textarea', 'select', 'dialog', 'audio', 'video']
const OPTIONS = {
  ADD_TAGS: ['animate', 'foreignObject', 'use'],
  ADD_ATTR: ['from', 'to'],
  FORBID_TAGS: CONTROLS,
  HTML_INTEGRATION_POINTS: { foreignobject: true },
  RETURN_DOM_FRAGMENT: true as const,
}

/**
 * What a drawing is without all that runs, and all that would be loaded from elsewhere by being shown. Refuses one that
 * the page could not bear.
 */
export function sanitizeSvg(text: string): DocumentFragment {
  const drawing = document.createDocumentFragment()
  drawing.append(DOMPurify.sanitize(text, OPTIONS) ?? '')
  for (const element of drawing.querySelectorAll('*')) {
    // An animation could turn a harmless address into another one. The sanitizer leaves such without a subject.
    if (element.localName === 'animate' && isLink(element.getAttribute('attributeName') ?? 'href')) {
      element.remove()
      continue
    }
    if (element.localName === 'style') element.textContent = keepHarmlessRules(element.textContent)
    for (const { name, value } of Array.from(element.attributes)) {
      if (name === 'style') dropLoading((element as HTMLElement | SVGElement).style)
      else if (!isHarmless(element, name, value)) element.removeAttribute(name)
    }
  }
  if (isHeavyDrawing(drawing, parseSvg)) throw new Error(i18n.t('preview.too_large'))
  return drawing
}

const isLink = (name: string) => /^(?:xlink:)?href$/i.test(name.trim())

/** Addresses inside the drawing and pictures that it brings along load nothing; another drawing could be of any size. */
const STAYS_HERE = /^\s*(?:#|data:image\/(?!svg))/i

function isHarmless(element: Element, name: string, value: string): boolean {
  if (isLink(name)) {
    if (element.localName !== 'a') return STAYS_HERE.test(value)
    return /^\s*(?:#|https?:|mailto:)/i.test(value)
  }
  if (/^(?:src|srcset|poster|background|ping)$/i.test(name)) return STAYS_HERE.test(value)
  return !loads(value)
}

/** Functions of CSS that name something to load; a backslash could hide their names. */
const LOADING = /(?:url|src|image|image-set|cross-fade)\(\s*(?!["']?\s*(?:#|data:image\/(?!svg)))/i
const loads = (css: string) => LOADING.test(css) || (css.includes('\\') && css.includes('('))

function dropLoading(style: CSSStyleDeclaration): void {
  for (const name of Array.from(style)) if (loads(style.getPropertyValue(name))) style.removeProperty(name)
}

/** The browser reads the rules, so that nothing in them can be written to be overlooked. */
function keepHarmlessRules(css: string): string {
  const sheet = new CSSStyleSheet()
  // It leaves out "@import" by itself.
  sheet.replaceSync(css)
  clean(sheet)
  return Array.from(sheet.cssRules, (rule) => rule.cssText).join('\n')
}

function clean(parent: { cssRules: CSSRuleList; deleteRule: (index: number) => void }): void {
  for (let index = parent.cssRules.length - 1; index >= 0; index -= 1) {
    const rule = parent.cssRules[index]!
    const isHost = rule instanceof CSSStyleRule && rule.selectorText.includes(':host')
    if (isHost || !('style' in rule || 'cssRules' in rule)) {
      parent.deleteRule(index)
      continue
    }
    if ('style' in rule) dropLoading(rule.style as CSSStyleDeclaration)
    if ('cssRules' in rule) clean(rule as CSSGroupingRule)
  }
}
