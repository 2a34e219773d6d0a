/** Name to service. Each data service adds itself: `declare module './registry'`. */
export interface DataServices {}

type Name = keyof DataServices & string

const services = new Map<string, unknown>()

export function registerDataService<N extends Name>(name: N, service: DataServices[N]): void {
  services.set(name, service)
}

/** For services that need each other: the partner is looked up when it is called, not when modules load. */
export function getDataService<N extends Name>(name: N): DataServices[N] {
  if (!services.has(name)) throw new Error(`Data service "${name}" is not registered`)
  return services.get(name) as DataServices[N]
}
