import { z } from 'zod'

import { LogoInputSchema } from '../provider/provider'

/** "pinned" and "enabled" apps are shown in one list, pinned ones first; "disabled" ones are hidden. */
export const MiniAppStatusSchema = z.enum(['pinned', 'enabled', 'disabled'])
export type MiniAppStatus = z.infer<typeof MiniAppStatusSchema>

export type MiniAppRegion = 'CN' | 'Global'

/** A web app that opens in a tab of its own. */
export interface MiniApp {
  appId: string
  /** Null for an app that the user added. */
  presetMiniAppId: string | null
  name: string
  url: string
  /** Key of a built-in logo. An uploaded one has its address in `logoSrc` instead. */
  logo?: string
  logoSrc?: string
  status: MiniAppStatus
  orderKey: string
  createdAt: string
  updatedAt: string
  // The following fields are only set for presets.
  bordered?: boolean
  background?: string
  /** Regions in which the app is offered; absent: everywhere. */
  supportedRegions?: MiniAppRegion[]
  configuration?: unknown
  /** Translation key of the name. */
  nameKey?: string
}

export const MiniAppUrlSchema = z.url({ protocol: /^https?$/ })

/** The id is part of URL paths, so it can't contain their separators. */
export const MiniAppIdSchema = z.string().regex(/^[^/?#\s]+$/)

const fields = { name: z.string().trim().min(1), url: MiniAppUrlSchema, logo: LogoInputSchema }

export const CreateMiniAppSchema = z.strictObject({
  appId: MiniAppIdSchema,
  ...fields,
  logo: fields.logo.optional(),
})
export type CreateMiniApp = z.infer<typeof CreateMiniAppSchema>

/** Of a preset, only the status can be changed. */
export const UpdateMiniAppSchema = z.strictObject({ ...fields, status: MiniAppStatusSchema }).partial()
export type UpdateMiniApp = z.infer<typeof UpdateMiniAppSchema>
