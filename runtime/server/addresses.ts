import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

export interface PagePlaces {
  /** Names the pages' host, so it must never change: their stored data hang on it. */
  name: string
  pagesRoot: string
  devServer?: string
}

/**
 * The application knows its pages by their `file:` address, or by that of the development server; the browser
 * knows them by an origin that stays the same whatever the port.
 */
export interface Addresses {
  readonly origin: string
  toBrowser(url: string): string
  toApplication(url: string): string
}

export function createAddresses({ name, pagesRoot, devServer }: PagePlaces): Addresses {
  const origin = `http://${name.toLowerCase().replaceAll(/[^a-z0-9]+/g, '-')}.localhost`
  const home = devServer ? new URL(devServer).origin : pathToFileURL(path.resolve(pagesRoot)).href
  const swap = (url: string, from: string, to: string) =>
    url === from || url.startsWith(`${from}/`) ? to + url.slice(from.length) : url

  return {
    origin,
    toBrowser: (url) => swap(url.startsWith('file:') ? normalize(url) : url, home, origin),
    toApplication: (url) => swap(url, origin, home),
  }
}

/** One spelling for one file: paths can be escaped in several ways. */
function normalize(fileUrl: string): string {
  const { search, hash } = new URL(fileUrl)
  return pathToFileURL(fileURLToPath(fileUrl)).href + search + hash
}
