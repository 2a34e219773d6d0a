import type { Server } from 'node:http'

/** Ends a server at once, whoever still asks it something. */
export const closeServer = (server: Server): Promise<void> =>
  new Promise((resolve) => {
    server.close(() => resolve())
    server.closeAllConnections()
  })
