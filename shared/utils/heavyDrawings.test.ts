import { expect, it } from 'vitest'

import { isHeavyDrawing, isHeavyDrawingAddress } from './heavyDrawings'

const svg = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`
/** Each group shows the one before ten times. */
const nested = (show: (name: string) => string, levels = 8) =>
  Array.from({ length: levels }, (_, at) => `<g id="g${at + 1}">${show(`g${at}`).repeat(10)}</g>`).join('')
const use = (name: string) => `<use href="#${name}"/>`
const bomb = svg(`<g id="g0"><rect/></g>${nested(use)}`)
const address = (text: string) => `data:image/svg+xml;base64,${btoa(text)}`

it.each([
  ['groups', bomb],
  ['the old attribute', bomb.replaceAll('href', 'xlink:href')],
  ['a number for the sign', bomb.replaceAll('"#', '"&#35;')],
  ['names for addresses', `<!DOCTYPE svg [<!ENTITY a "#g">]>${bomb.replaceAll('"#g', '"&a;')}`],
  ['fillings', svg(nested((name) => `<rect fill="url(#${name})"/>`).replaceAll('g id', 'pattern id'))],
  [
    'styles',
    svg(
      `<style>${Array.from({ length: 9 }, (_, at) => `.g${at} { fill: url("#g${at}") }`).join('')}</style>` +
        nested((name) => `<rect class="a ${name}"></rect>`),
    ),
  ],
  ['animations', svg(nested((name) => `<use><set attributeName="href" to="#${name}"/></use>`))],
  ['a drawing within a drawing', svg(`<image href="${address(bomb)}"/>`)],
  ['itself', svg('<g id="a"><use href="#a"/></g>')],
  ['an endless row', svg(nested(use, 5000).replaceAll(/(<use[^>]*>)+/g, '$1'))],
])('refuses a drawing that multiplies by %s', (_, text) => {
  expect(isHeavyDrawing(text)).toBe(true)
  expect(isHeavyDrawingAddress(address(text))).toBe(true)
  expect(isHeavyDrawingAddress(`data:image/svg+xml,${encodeURIComponent(text)}`)).toBe(true)
})

it('takes ordinary drawings, whatever points to what in them', () => {
  const shape =
    '<path class="b" fill="#abc" style="filter:url(#shadow)" d="M0 0"><title>A &amp; B</title></path>'
  const ordinary = svg(`<!-- <g> --><style>.b{fill:url(#c)} @media all { .b { mask: url(#m) } }</style>
    <defs><linearGradient id="c"><stop/></linearGradient><filter id="shadow"><feOffset/><feBlend/></filter></defs>
    <g id="top"><a href="#top"><text>Up<br></text></a><circle id="x"><animate href="#x" to="3"/></circle></g>
    ${shape.repeat(200)}`)
  expect(isHeavyDrawing(ordinary)).toBe(false)
  expect(isHeavyDrawingAddress(address(ordinary))).toBe(false)
  expect(isHeavyDrawingAddress('data:image/png;base64,AA==')).toBe(false)
})

it('reads a source once, however broken it is', () => {
  const start = process.threadCpuUsage()
  for (const part of ['<g ', '<!--', '<a b="', '<g>', '</g>', '<style>{', '<!ENTITY a "', '&a;#', "<a '"]) {
    isHeavyDrawing(`${part.repeat(100_000)}#`)
  }
  for (const start of ['<style>', '<g ']) isHeavyDrawing(`${start}${'a'.repeat(300_000)}>#`)
  expect(process.threadCpuUsage(start).user).toBeLessThan(3_000_000)
})
