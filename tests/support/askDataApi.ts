import type { Page } from 'playwright-core'

/** Asks the data API as the page itself does; a failure is thrown. */
export async function askDataApi<Answer>(
  page: Page,
  method: string,
  path: string,
  body?: unknown,
): Promise<Answer> {
  const request = { id: crypto.randomUUID(), method, path, body }
  const { data, error } = await page.evaluate((given) => window.api.dataApi.request(given as never), request)
  if (error) throw new Error(error.message)
  return data as Answer
}
