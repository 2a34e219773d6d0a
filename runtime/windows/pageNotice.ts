import type { Notice, Page } from '../types'

let last = 0

/** The browser's own notice: it speaks for a page, and a click counts while that page lives. */
export async function showPageNotice(page: Page, { title, body, silent, onClick }: Notice): Promise<void> {
  const notice = `window['runtime-notice-${++last}']`
  await page.executeScript(`new Promise((resolve, reject) => {
    ${notice} = new Notification(${JSON.stringify(title)}, ${JSON.stringify({ body, silent })})
    ${notice}.onshow = () => resolve()
    ${notice}.onerror = () => reject(new Error('The browser shows no notices'))
  })`)
  const isClicked = page.executeScript<boolean>(`new Promise((resolve) => {
    ${notice}.onclick = () => resolve(true)
    ${notice}.onclose = () => resolve(false)
    delete ${notice}
  })`)
  isClicked.then(
    (clicked) => clicked && onClick?.(),
    () => {}, // The page has gone, and its notice with it.
  )
}
