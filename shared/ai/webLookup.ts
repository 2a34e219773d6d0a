import { z } from 'zod'

/** What the tools "web_search" and "web_fetch" give back; an answer cites a result as "[cite:ID]". */
const webLookupResultSchema = z.object({
  id: z.string(),
  title: z.string(),
  url: z.string(),
  content: z.string(),
})
export type WebLookupResult = z.infer<typeof webLookupResultSchema>
