import { useIpcQuery } from './useIpcQuery'

/** Version and folders of the program. They are requested only once, since they never change while it runs. */
export const useAppInfo = () => useIpcQuery('app.get_info', undefined, { freshFor: Infinity })
