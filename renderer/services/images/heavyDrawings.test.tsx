import { expect, it } from 'vitest'

import { isHeavySvg, isHeavySvgAddress } from './heavyDrawings'

const svg = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink">${content}</svg>`
/** Each group shows the one before ten times. */
const nested = (show: (name: string) => string, levels = 8) =>
  Array.from({ length: levels }, (_, at) => `<g id="g${at + 1}">${show(`g${at}`).repeat(10)}</g>`).join('')
const use = (name: string) => `<use href="#${name}"/>`
const bomb = svg(`<g id="g0"><rect/></g>${nested(use)}`)

it.each([
  ['groups', bomb],
  ['the old attribute', bomb.replaceAll(' href', ' xlink:href')],
  ['names for addresses', `<!DOCTYPE svg [<!ENTITY a "#g">]>${bomb.replaceAll('"#g', '"&a;')}`],
  ['fillings', svg(nested((name) => `<rect fill="url(#${name})"/>`).replaceAll(/(<\/?)g/g, '$1pattern'))],
  [
    'styles',
    svg(
      `<style>${Array.from({ length: 9 }, (_, at) => `.g${at} { fill: url("#g${at}") }`).join('')}</style>` +
        nested((name) => `<rect class="a ${name}"/>`),
    ),
  ],
  ['a drawing within a drawing', svg(`<image href="data:image/svg+xml;base64,${btoa(bomb)}"/>`)],
  ['groups whose names are there twice', bomb.replace('</svg>', '<g id="g7"/></svg>')],
  ['itself', svg('<g id="a"><use href="#a"/></g>')],
  ['an endless row', svg(nested(use, 5000).replaceAll(/(<use[^>]*>)+/g, '$1'))],
])('refuses a drawing that multiplies by %s', (_, text) => {
  expect(isHeavySvg(text)).toBe(true)
  expect(isHeavySvgAddress(`data:image/svg+xml;base64,${btoa(text)}`)).toBe(true)
  expect(isHeavySvgAddress(`data:image/svg+xml,${encodeURIComponent(text)}`)).toBe(true)
})

it('takes ordinary drawings, whatever points to what in them', () => {
  const shape = '<path fill="#abc" style="filter:url(#shadow)" d="M0 0"><title>A &amp; B</title></path>'
  const ordinary = svg(`<defs><linearGradient id="c"><stop/></linearGradient>
    <filter id="shadow"><feOffset/><feBlend/></filter></defs>
    <g id="top" fill="url(#c)"><a href="#top"><text>Up</text></a><circle id="x"><animate href="#x" to="3"/></circle></g>
    ${shape.repeat(200)}`)
  expect(isHeavySvg(ordinary)).toBe(false)
  expect(isHeavySvgAddress(`data:image/svg+xml,${ordinary}`)).toBe(false)
  expect(isHeavySvgAddress('data:image/png;base64,AA==')).toBe(false)
})
