import { useIpcQuery } from './useIpcQuery'

/** Which program this is, and where it keeps things; the same until it starts anew. */
export const useAppInfo = () => useIpcQuery('app.get_info', undefined, { freshFor: Infinity })
