import { afterEach, expect, it } from 'vitest'
import { cdp, page } from 'vitest/browser'

import { renderUi } from '../testing'
import { type DrawInSheet, makeSheetPicture } from './pictureSheet'

afterEach(() => document.documentElement.classList.remove('dark'))

it('shows what it is given until the sheet is drawn, then the picture in the colours of the theme', async () => {
  const paint =
    (light: string, dark: string): DrawInSheet =>
    (theme, place) => <rect {...place} fill={theme === 'light' ? light : dark} />
  const { promise: delivery, resolve: deliver } = Promise.withResolvers<void>()
  const Picture = makeSheetPicture({
    width: 20,
    height: 10,
    loadDrawings: async () => {
      await delivery
      return { first: paint('red', 'black'), second: paint('lime', 'blue') }
    },
  })
  await renderUi(
    <>
      <Picture name="second" role="img" className="block">
        <p>soon</p>
      </Picture>
      <Picture name="unheard-of">
        <p>a letter</p>
      </Picture>
    </>,
  )
  await expect.element(page.getByText('soon')).toBeVisible()
  deliver()
  const picture = page.getByRole('img')
  await expect.element(picture).toBeVisible()
  expect(await readColors(await picture.screenshot({ base64: true, save: false }))).toEqual(['0 255 0'])
  document.documentElement.classList.add('dark')
  expect(await readColors(await picture.screenshot({ base64: true, save: false }))).toEqual(['0 0 255'])
  await expect.element(page.getByText('a letter')).toBeVisible()

  const force = (value: string) =>
    cdp().send('Emulation.setEmulatedMedia', { features: [{ name: 'forced-colors', value }] })
  await force('active')
  await expect.element(page.getByText('soon')).toBeVisible()
  await force('')
  await expect.element(picture).toBeVisible()
})

it('draws letters, too', async () => {
  const Picture = makeSheetPicture({
    width: 20,
    height: 20,
    loadDrawings: async () => ({
      letter: (_theme, place) => (
        <svg {...place}>
          <path d="M0 0h20v20H0z" />
          <text x="2" y="18" fontSize="20" fontWeight="900" fill="white">
            M
          </text>
        </svg>
      ),
    }),
  })
  await renderUi(
    <Picture name="letter" role="img" className="block">
      soon
    </Picture>,
  )
  const picture = page.getByRole('img')
  await expect.element(picture).toBeVisible()
  expect(await readColors(await picture.screenshot({ base64: true, save: false }))).toContain('255 255 255')
})

async function readColors(png: string): Promise<string[]> {
  const image = new Image()
  image.src = `data:image/png;base64,${png}`
  await image.decode()
  const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!
  context.drawImage(image, 0, 0)
  const { data } = context.getImageData(0, 0, image.width, image.height)
  const colors = new Set<string>()
  for (let at = 0; at < data.length; at += 4) colors.add(data.slice(at, at + 3).join(' '))
  return [...colors]
}
