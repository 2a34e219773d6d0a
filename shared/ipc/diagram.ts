import { z } from 'zod'

import { defineRoute } from './define'

export const diagramRoutes = {
  /** Has a PlantUML server draw the source. `server` is the address that the user entered; it may be a local one. */
  'diagram.draw_plantuml': defineRoute({
    input: z.object({ server: z.string(), source: z.string() }),
    output: z.object({ status: z.number(), statusText: z.string(), svg: z.string() }),
  }),
}
