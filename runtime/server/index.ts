import type { PageServer } from '../types'

export const pageServer: PageServer = {
  origin: 'http://vorelith.localhost',
  handleBytes: () => () => {},
  setFileGuard: () => {},
  setProxyRoute: () => {},
}
