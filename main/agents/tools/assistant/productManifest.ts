import fs from 'node:fs/promises'

import { z } from 'zod'

import { application } from '../../../core/application'

const ManifestSchema = z.looseObject({
  schemaVersion: z.literal(1),
  package: z.looseObject({ version: z.string().regex(/\S/) }),
})
type ProductManifest = z.infer<typeof ManifestSchema>

const RoutesSchema = z.object({ all: z.array(z.unknown()) })

/** What the application says about itself; read anew each time. */
export async function readProductManifest(): Promise<ProductManifest> {
  const file = application.getPath('feature.agents.assistant.manifest.file')
  const text = await fs.readFile(file, 'utf8').catch((cause: unknown) => {
    throw new Error('Product manifest is unavailable', { cause })
  })
  let json: unknown
  try {
    json = JSON.parse(text)
  } catch (cause) {
    throw new Error('Product manifest contains invalid JSON', { cause })
  }
  const manifest = ManifestSchema.safeParse(json)
  if (!manifest.success) throw new Error('Product manifest schema is invalid')
  return manifest.data
}

/** Pages and settings pages; nothing else can be the aim of a link. */
export function getManifestNavigationRoutes({ routes }: ProductManifest): string[] {
  const read = RoutesSchema.safeParse(routes)
  if (!read.success) throw new Error('Product manifest routes are invalid')
  return read.data.all.filter(
    (route) => typeof route === 'string' && /^\/(settings$|settings\/|app\/)/.test(route),
  ) as string[]
}

/** In a route "$name" stands for any one segment, and "$" at its end for all that follow. */
export function isAllowedNavigationPath(path: string, routes: readonly string[]): boolean {
  const wanted = getNavigationPathSegments(path)
  return !!wanted && routes.some((route) => matches(wanted, getNavigationPathSegments(route) ?? []))
}

function matches(wanted: readonly string[], route: readonly string[]): boolean {
  const isOpen = route.at(-1) === '$'
  const fixed = isOpen ? route.slice(0, -1) : route
  const hasLength = isOpen ? wanted.length > fixed.length : wanted.length === fixed.length
  return (
    route.length > 0 &&
    hasLength &&
    fixed.every((segment, index) => segment === wanted[index] || /^\$./.test(segment))
  )
}

function getNavigationPathSegments(path: string): string[] | undefined {
  if (!path.startsWith('/') || /[?#\\]/.test(path)) return undefined
  const segments = path.slice(1).split('/')
  return segments.some((segment) => ['', '.', '..'].includes(segment)) ? undefined : segments
}
