import '@renderer/services/testing'

import { describe, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi, stopClock } from '@renderer/components/kit/testing'

import { drawDiagram, GraphvizPreview, MermaidPreview, renderSvgInShadowHost, SvgPreview } from '.'

const EVIL = 'https://evil.example'

function draw(text: string): ShadowRoot {
  const host = document.createElement('div')
  renderSvgInShadowHost(text, host)
  return host.shadowRoot!
}
const drawn = (text: string) => draw(text).querySelector('svg')!.outerHTML

describe('a drawing', () => {
  it('keeps its shapes, styles, texts and animations', () => {
    const svg = drawn(`<?xml version="1.0"?>
      <svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><style>.a { fill: red; }</style>
        <rect class="a" fill="url(#b)"><animate attributeName="x" from="1" to="5"/></rect><use href="#c"/>
        <image href="data:image/png;base64,AA=="/>
        <foreignObject><div>one<br>two</div></foreignObject></svg>`)
    for (const kept of [
      '.a { fill: red; }',
      'url(#b)',
      'attributeName="x" from="1" to="5"',
      'href="#c"',
      'data:image/png',
      'one<br>two',
    ]) {
      expect(svg).toContain(kept)
    }
  })

  it.each([
    ['a script', '<script>hit()</script>'],
    ['an event', '<rect onclick="hit()"/>'],
    [
      'a picture from elsewhere',
      `<image href="${EVIL}"/><image xlink:href="${EVIL}"/><use href="${EVIL}#a"/>`,
    ],
    ['a picture in a text', `<foreignObject><img src="${EVIL}" srcset="${EVIL} 2x"></foreignObject>`],
    ['a filling from elsewhere', `<rect fill="url(${EVIL}#a)" style="mask: url('${EVIL}#b')"/>`],
    [
      'styles from elsewhere',
      `<style>@import "${EVIL}"; @font-face { font-family: a; src: url(${EVIL}) }</style>`,
    ],
    ['a hidden address', `<style>rect { background: u\\72l(${EVIL}); --a: \\75rl("${EVIL}") }</style>`],
    ['a nested address', `<style>@media all { g { rect { background: image-set("${EVIL}" 1x) } } }</style>`],
    ['an animated address', `<a id="x"><animate attributeName="href" values="${EVIL}"/></a>`],
    ['an animated address of old', `<a><animate attributeName=" xlink:href" to="${EVIL}"/></a>`],
    ['a drawing of its own', '<image href="data:image/svg+xml,<svg>hit</svg>"/>'],
    ['a form', `<foreignObject><form action="${EVIL}"><input></form></foreignObject>`],
    ['a link that runs', '<a href="javascript:hit()">a</a>'],
    ['a style for its frame', '<style>:host { position: fixed; hit: 1 }</style>'],
  ])('has lost %s', (_name, content) => {
    const svg = drawn(`<svg viewBox="0 0 9 9">${content}</svg>`)
    expect(svg).not.toMatch(/evil|hit|:host/)
  })

  it('says what is wrong with its source', () => {
    expect(drawn('<p>See: <svg viewBox="0 0 1 1"><g/></svg></p>')).toContain('<g>')
    expect(() => draw('<p>Nothing</p>')).toThrow(
      'Invalid SVG content: The provided string does not contain a valid SVG element.',
    )
    expect(() => draw('graph TD')).toThrow('SVG parsing error: ')
    const group = (at: number) => `<g id="g${at + 1}">${`<use href="#g${at}"/>`.repeat(10)}</g>`
    expect(() => draw(`<svg>${[0, 1, 2, 3, 4, 5].map(group).join('')}</svg>`)).toThrow('too large')
    expect(draw('<script></script>').querySelector('svg')).toBeNull()
  })
})

it('gives up a graph that takes too long, and draws the next one', async () => {
  stopClock()
  const dense = Array.from({ length: 3000 }, (_, at) => `${at % 500} -> ${(at * 7919) % 500}`).join('\n')
  const { rerender } = await renderUi(<GraphvizPreview>{`digraph { ${dense} }`}</GraphvizPreview>)
  vi.advanceTimersByTime(300)
  await Promise.resolve()
  vi.advanceTimersByTime(10_000)
  await expect.element(page.getByText('This drawing is too large to be shown')).toBeVisible()
  await rerender(<GraphvizPreview>{'digraph { one -> two }'}</GraphvizPreview>)
  vi.advanceTimersByTime(300)
  await vi.waitFor(() =>
    expect(document.querySelector('.graphviz')?.shadowRoot?.textContent).toMatch(/one[^]*two/),
  )
})

it('draws a growing source once it has stopped growing', async () => {
  stopClock()
  const source = (size: number) => `<svg viewBox="0 0 ${size} ${size}"><g/></svg>`
  const shown = () =>
    document.querySelector('.svg-preview')?.shadowRoot?.querySelector('svg')?.getAttribute('viewBox')
  const { rerender } = await renderUi(<SvgPreview>{source(1)}</SvgPreview>)
  for (const size of [2, 3, 4]) {
    vi.advanceTimersByTime(250)
    await rerender(<SvgPreview>{source(size)}</SvgPreview>)
  }
  expect(shown()).toBeUndefined()
  vi.advanceTimersByTime(300)
  await vi.waitFor(() => expect(shown()).toBe('0 0 4 4'))

  await rerender(<SvgPreview enableToolbar>{'<p>no</p>'}</SvgPreview>)
  vi.advanceTimersByTime(300)
  const fault = page.getByRole('alert')
  await vi.waitFor(() => expect(fault.element().textContent).toContain('does not contain a valid SVG'))
  expect(page.getByRole('toolbar').query()).toBeNull()
})

it('moves and zooms the picture, and puts it back', async () => {
  await renderUi(<SvgPreview enableToolbar>{'<svg viewBox="0 0 90 90"><g/></svg>'}</SvgPreview>)
  const transform = () =>
    document.querySelector('.svg-preview')?.shadowRoot?.querySelector('svg')?.style.transform
  await vi.waitFor(() => expect(transform()).toBe(''))
  await page.getByRole('button', { name: 'Move right' }).click()
  await page.getByRole('button', { name: 'Zoom in' }).click()
  expect(transform()).toBe('translate(20px, 0px) scale(1.1)')
  await page.getByRole('button', { name: 'Reset view' }).click()
  expect(transform()).toBe('translate(0px, 0px) scale(1)')
})

it('draws for a dark page and for white paper at the same time', async () => {
  const draw = (isDark: boolean) =>
    drawDiagram({
      kind: 'mermaid',
      source: 'graph LR\n  one --> two',
      width: 600,
      isDark,
      plantUmlServer: '',
      signal: new AbortController().signal,
    })
  await renderUi(<MermaidPreview>{'graph LR\n  three --> four'}</MermaidPreview>)
  const [dark, light, again] = await Promise.all([draw(true), draw(false), draw(true)])
  const look = (svg: string) => svg.replaceAll(/mermaid-\w+/g, '')
  expect(look(dark)).toBe(look(again))
  expect(look(light)).not.toBe(look(dark))
  await expect
    .poll(() => document.querySelector('.mermaid')?.shadowRoot?.textContent)
    .toMatch(/three[^]*four/)
})
