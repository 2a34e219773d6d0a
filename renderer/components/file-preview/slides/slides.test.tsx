import { expect, it } from 'vitest'

import type { Archive } from '../office/archive'
import { drawSlide } from './drawSlide'
import { PresentationFile } from './PresentationFile'

const SPACES =
  'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:p="p" ' +
  'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'
const relations = (...all: [id: string, kind: string, target: string, mode?: string][]) =>
  `<Relationships>${all
    .map(
      ([id, kind, target, mode = '']) =>
        `<Relationship Id="${id}" Type="x/${kind}" Target="${target}" ${mode}/>`,
    )
    .join('')}</Relationships>`
const part = (name: string, shapes: string, more = '') =>
  `<p:${name} ${SPACES}><p:cSld><p:spTree>${shapes}</p:spTree></p:cSld>${more}</p:${name}>`
const title = (content: string) =>
  `<p:sp><p:nvSpPr><p:nvPr><p:ph type="title"/></p:nvPr></p:nvSpPr>${content}</p:sp>`
const picture = (id: string) =>
  `<p:pic><p:blipFill><a:blip r:embed="${id}"/></p:blipFill><p:spPr><a:xfrm><a:off x="0" y="0"/>` +
  '<a:ext cx="9525" cy="9525"/></a:xfrm></p:spPr></p:pic>'

const files: Record<string, string> = {
  'ppt/presentation.xml': `<p:presentation ${SPACES}><p:sldSz cx="9525000" cy="4762500"/><p:sldIdLst>
    <p:sldId id="256" r:id="r1"/></p:sldIdLst></p:presentation>`,
  'ppt/_rels/presentation.xml.rels': relations(['r1', 'slide', 'slides/slide1.xml']),
  'ppt/slides/slide1.xml': part(
    'sld',
    title('<p:txBody><a:p><a:r><a:t>Winter</a:t></a:r></a:p></p:txBody>') +
      picture('own') +
      picture('outside'),
  ),
  'ppt/slides/_rels/slide1.xml.rels': relations(
    ['l', 'slideLayout', '../slideLayouts/layout.xml'],
    ['own', 'image', '../media/a.png'],
    ['outside', 'image', 'https://spy.example/a.png', 'TargetMode=" EXTERNAL "'],
  ),
  'ppt/slideLayouts/layout.xml': part(
    'sldLayout',
    title('<p:txBody><a:p><a:r><a:t>Click</a:t></a:r></a:p></p:txBody>'),
  ),
  'ppt/slideLayouts/_rels/layout.xml.rels': relations(['m', 'slideMaster', '/ppt/master.xml']),
  'ppt/master.xml': part(
    'sldMaster',
    title('<p:spPr><a:xfrm><a:off x="95250" y="0"/><a:ext cx="952500" cy="190500"/></a:xfrm></p:spPr>'),
    `<p:txStyles><p:titleStyle><a:lvl1pPr algn="ctr"><a:defRPr sz="3000" b="1"><a:solidFill>
      <a:srgbClr val="102030"/></a:solidFill></a:defRPr></a:lvl1pPr></p:titleStyle></p:txStyles>`,
  ),
  'ppt/media/a.png': 'picture',
}
const archive = {
  readText: (name: string) => Promise.resolve(files[name]),
  read: (name: string) => Promise.resolve(new TextEncoder().encode(files[name])),
} as unknown as Archive

it('draws a slide with what it has from its master, and loads nothing from outside', async () => {
  const file = new PresentationFile(archive)
  const { paths, width, height } = await file.getSlides()
  expect([paths, width, height]).toEqual([['ppt/slides/slide1.xml'], 1000, 500])

  const slide = document.createElement('div')
  slide.append(...(await drawSlide(file, paths[0]!)))
  expect(slide.textContent).toBe('Winter')
  const text = slide.querySelector('span')!
  const { color, fontWeight, fontSize } = text.style
  expect([color, fontWeight, fontSize, text.parentElement!.style.textAlign]).toEqual([
    'rgb(16, 32, 48)',
    '700',
    '40px',
    'center',
  ])
  const [, box] = slide.children as unknown as HTMLElement[]
  expect([box!.style.left, box!.style.width]).toEqual(['10px', '100px'])
  expect([...slide.querySelectorAll('img')].map(({ src }) => src)).toEqual([
    `data:image/png;base64,${btoa('picture')}`,
  ])
})
