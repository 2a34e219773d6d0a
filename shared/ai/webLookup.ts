import { z } from 'zod'

/** A result of the tools "web_search" and "web_fetch"; an answer cites it as "[cite:ID]". */
const webLookupResultSchema = z.object({
  id: z.string(),
  title: z.string(),
  url: z.string(),
  content: z.string(),
})
export type WebLookupResult = z.infer<typeof webLookupResultSchema>
