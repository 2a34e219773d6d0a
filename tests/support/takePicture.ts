import path from 'node:path'

import type { Page } from 'playwright-core'

/** For who wants to see what a test sees: `PICTURES=FOLDER npm run e2e -- FILE`. */
export async function takePicture(page: Page, name: string): Promise<void> {
  const folder = process.env.PICTURES
  if (folder) await page.screenshot({ path: path.join(folder, `${name}.png`) })
}
