export { ApiServer } from './ApiServer'
export { DataApiService } from './DataApiService'
export { notifyDataApiDataChange } from './dataChange'
export { apiHandlers } from './handlers'
